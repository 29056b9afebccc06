import { useRef } from 'react'
import { LONGEST_SHARED_LOGO } from '../../../../shared/logo.ts'
import { BusinessLogo, Button, useAction, useText } from '../../../kit/index.ts'
import type { Translate } from '../../../text/index.ts'
import type { SettingsForm } from '../useSettingsForm.ts'

const LARGEST = 2_000_000
const pictureTypes = ['image/png', 'image/jpeg', 'image/webp']

const dataAddressOf = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = reject
    reader.readAsDataURL(file)
  })

/** Draws a picture that is too long for the other desktops anew, in its own format, and then smaller and smaller. */
async function sharedLogoOf(file: File): Promise<string> {
  let address = await dataAddressOf(file)
  if (address.length <= LONGEST_SHARED_LOGO) return address
  const picture = await createImageBitmap(file)
  const canvas = document.createElement('canvas')
  // In its own size first: what an editor of photos leaves beside the picture may be far longer than that.
  let scale = 1
  while (address.length > LONGEST_SHARED_LOGO) {
    canvas.width = Math.ceil(picture.width * scale)
    canvas.height = Math.ceil(picture.height * scale)
    canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height)
    address = canvas.toDataURL(file.type)
    // The length follows the area, more or less.
    scale *= 0.95 * Math.sqrt(LONGEST_SHARED_LOGO / address.length)
  }
  return address
}

/** The picture as a data address, the form in which the settings keep it. */
async function readLogoFile(file: File, t: Translate): Promise<string> {
  if (file.size > LARGEST) throw new Error(t('logoTooLarge'))
  if (!pictureTypes.includes(file.type)) throw new Error(t('logoInvalidType'))
  return sharedLogoOf(file).catch(() => {
    throw new Error(t('logoReadFailed'))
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
