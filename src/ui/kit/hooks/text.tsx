import { createContext, type ReactNode, useContext, useLayoutEffect, useMemo } from 'react'
import { type Translate, translator } from '../../text/index.ts'

export type Language = 'en' | 'rw'

export interface Text {
  readonly lang: Language
  /** A text of the dictionary. */
  readonly t: Translate
  /** A text that belongs to one screen alone, written where it shows. */
  readonly l: (english: string, kinyarwanda: string) => string
}

function textOf(language: string): Text {
  const lang = language === 'rw' ? 'rw' : 'en'
  return { lang, t: translator(lang), l: (english, kinyarwanda) => (lang === 'rw' ? kinyarwanda : english) }
}

const TextContext = createContext(textOf('en'))

/** Sets the language of everything inside, and of the document for readers. */
export function TextProvider({ lang, children }: { lang: string; children: ReactNode }) {
  const text = useMemo(() => textOf(lang), [lang])
  useLayoutEffect(() => {
    document.documentElement.lang = text.lang
  }, [text])
  return <TextContext value={text}>{children}</TextContext>
}

export function useText(): Text {
  return useContext(TextContext)
}

/** The same for what listens on the window, outside all components. */
export const presentText = (): Text => textOf(document.documentElement.lang)
