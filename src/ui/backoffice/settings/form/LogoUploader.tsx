import { useRef } from 'react'
import { BusinessLogo, Button, useAction, useText } from '../../../kit/index.ts'
import type { Translate } from '../../../text/index.ts'
import type { SettingsForm } from '../useSettingsForm.ts'

const LARGEST = 2_000_000
const pictureTypes = ['image/png', 'image/jpeg', 'image/webp']

/** The picture as a data address, the form in which the settings keep it. */
async function readLogoFile(file: File, t: Translate): Promise<string> {
  if (file.size > LARGEST) throw new Error(t('logoTooLarge'))
  if (!pictureTypes.includes(file.type)) throw new Error(t('logoInvalidType'))
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(new Error(t('logoReadFailed')))
    reader.readAsDataURL(file)
  })
}

export function LogoUploader({ form: { values, set } }: { readonly form: SettingsForm }) {
  const { t } = useText()
  const [run] = useAction()
  const chooser = useRef<HTMLInputElement>(null)
  const take = (input: HTMLInputElement) => {
    const file = input.files?.[0]
    // Else the same file could not be chosen a second time.
    input.value = ''
    if (file) run(async () => set({ businessLogoDataUrl: await readLogoFile(file, t) }))
  }
  return (
    <div className="settings-box">
      <BusinessLogo settings={values} />
      <div className="grow">
        <h3>{t('businessLogo')}</h3>
        <p className="muted small">{t('businessLogoHelp')}</p>
      </div>
      <input ref={chooser} type="file" hidden accept={pictureTypes.join()} onChange={(event) => take(event.target)} />
      <Button icon="folder" onClick={() => chooser.current?.click()}>
        {t(values.businessLogoDataUrl ? 'replaceLogo' : 'uploadLogo')}
      </Button>
      {values.businessLogoDataUrl && (
        <Button look="text danger" onClick={() => set({ businessLogoDataUrl: null, receiptLogoEnabled: false })}>
          {t('removeLogo')}
        </Button>
      )}
    </div>
  )
}
