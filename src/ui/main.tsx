/*
 * Starts the interface: runs two set-up calls, then renders App into the element with id root.
 */
import './kit/styles/index.css'
import { createRoot } from 'react-dom/client'
import { guardClicks } from './kit/hands/clicks.ts'
import { selectWhole } from './kit/hands/wholeSelection.ts'
import { App } from './shell/App.tsx'

guardClicks()
selectWhole()
createRoot(document.getElementById('root') as HTMLElement).render(<App />)
