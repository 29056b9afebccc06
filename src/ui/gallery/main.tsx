/**
 * The whole kit side by side, with the code that makes each piece. Only for development: no part of the shipped page.
 * A new screen starts here, from looking.
 */
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import type { BusinessSettings } from '../bridge.ts'
import { guardClicks } from '../kit/hands/clicks.ts'
import { selectWhole } from '../kit/hands/wholeSelection.ts'
import { Badge, Page, PageErrorProvider, Questions, SessionProvider, Tabs, ToastViewport } from '../kit/index.ts'
import { Controls } from './Controls.tsx'
import { Icons } from './Icons.tsx'
import { Lists } from './Lists.tsx'
import { Overlays } from './Overlays.tsx'
import '../kit/styles/index.css'
import './gallery.css'

function Gallery() {
  // Only the chosen tab's component is mounted, so changing tabs discards what was typed or opened
  // in the one left behind.
  const [tab, setTab] = useState<'controls' | 'lists' | 'overlays' | 'icons'>('controls')
  return (
    <Page title="Gallery" eyebrow="Development only" actions={<Badge icon="info">One of each</Badge>}>
      <Tabs
        label="Gallery"
        value={tab}
        onChange={setTab}
        options={[
          ['controls', 'Controls and fields'],
          ['lists', 'Lists and figures'],
          ['overlays', 'Overlays and messages'],
          ['icons', 'Icons and colours'],
        ]}
      >
        {tab === 'controls' && <Controls />}
        {tab === 'lists' && <Lists />}
        {tab === 'overlays' && <Overlays />}
        {tab === 'icons' && <Icons />}
      </Tabs>
    </Page>
  )
}

/**
 * The cast lets three settings pass for the full type; a component that reads another one gets
 * undefined without a compile error.
 */
const settings = { shopName: 'Corner Café', language: 'en', currency: 'RWF' } as BusinessSettings
/**
 * `as const` keeps the role as the literal 'owner' instead of a plain string.
 */
const user = { id: 1, fullName: 'Aline Uwase', username: 'owner', role: 'owner' } as const

// Both hands-on helpers are called once, before the first render.
guardClicks()
selectWhole()
// `Questions` and `ToastViewport` stand beside the gallery, within the session but outside the
// tabs, so a change of tab doesn't unmount them.
createRoot(document.getElementById('root') as HTMLElement).render(
  <SessionProvider session={{ token: '', user, settings }}>
    <PageErrorProvider>
      <main className="gallery">
        <Gallery />
      </main>
    </PageErrorProvider>
    <Questions />
    <ToastViewport />
  </SessionProvider>,
)
