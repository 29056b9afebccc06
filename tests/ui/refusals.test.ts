/*
 * Guards the link between the wording of a refusal and the page that recognises it by that
 * wording. The back end's source is joined into one text, messages that the source does not hold
 * whole are added by provoking them, and each known wording is looked up in the result. Changing a
 * message on one side alone therefore fails here.
 */
import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { refuse } from '../../src/connected/configuration/document.ts'
import { quantityForUnit, safeUsername } from '../../src/gateway/input.ts'
import { advice, adviceFor } from '../../src/ui/kit/format/advice.ts'
import { translations } from '../../src/ui/text/index.ts'

const project = join(import.meta.dirname, '../..')
const textOf = (file: string) => readFileSync(join(project, file), 'utf8')

/** Beside `advice`: the screens that tell a refusal in other words, and what they know it by. */
const knownOnScreens: Record<string, readonly string[]> = {
  'shell/LoginScreen.tsx': ['Invalid username or password'],
  'backoffice/connected/ConnectSection.tsx': ['tax groups', 'different business'],
  'backoffice/connected/OwnerRequestsSection.tsx': ['command_expired', 'fresh_connected'],
  'backoffice/connected/RecoverySection.tsx': ['The imported recovery key does not match this backup'],
  'backoffice/connected/SharedSettingsSection.tsx': ['business_configuration_pending'],
  'backoffice/connected/summary.ts': [
    'MISSING_TRANSFER_PRODUCT',
    'TENDER_SNAPSHOT_REVISION_CONFLICT',
    'customer_quotation_capability_not_active',
  ],
  'trading/orders/CaptureForm.tsx': ['Customer PO request replay'],
  'trading/tenders/texts.ts': [
    'Tender invoice not found',
    'Release this reservation before changing product or quantity',
  ],
}

/**
 * The quotes around the message stand in for those of a string in the source, so patterns tied to
 * the start or end of a message can match. Where nothing is thrown there are no quotes.
 */
function refusalOf(act: () => unknown): string {
  try {
    return `No refusal: ${act()}`
  } catch (error) {
    return `'${(error as Error).message}'`
  }
}

/** /^(A|B) c/ as /^A c/ and /^B c/. Both ends of a message are quotes where it is written. */
function wordings({ source }: RegExp): RegExp[] {
  // Without a group of alternatives nothing matches, and the defaults leave the whole source as
  // the choices. Of several such groups only the first is taken apart.
  const [, before = '', choices = source, after = ''] = /^(.*?)\(([^()]*\|[^()]*)\)(.*)$/.exec(source) ?? []
  // The flags of the original pattern are not carried over, so the search is sensitive to case.
  return choices.split('|').map((choice) => RegExp((before + choice + after).replace(/[\^$]/g, '[\'"`]')))
}

test('each refusal that the page knows by its wording is still worded so', () => {
  const files = globSync(['src/**/*.ts', 'tests/support/cloud/*.ts'], { cwd: project })
  // The page's own files are left out, since a wording found there would only confirm itself. The
  // dot after src stands for either path separator.
  const backEnd = files.filter((file) => !/^src.ui/.test(file)).map(textOf)
  // No line of the source holds these whole.
  const full = () => new DatabaseSync(':memory:').exec('PRAGMA max_page_count = 1; CREATE TABLE more (id)')
  const half = () => quantityForUnit(0.5, 'bottle', 'Whisky recipe quantity')
  const built = [() => safeUsername(''), () => refuse('is too large'), half, full].map(refusalOf)
  // Node's own, of a line that is down.
  const nodes = ['getaddrinfo E', 'connect E', 'read E', 'write E', 'Client network socket disconnected']
  // Lines that are comments are removed after joining, so that a message surviving only in a
  // comment does not count as written.
  const written = [...backEnd, ...built, ...nodes.map((words) => `'${words}`)]
    .join('\n')
    .replace(/^\s*(\/?\*|\/\/).*/gm, '')
    // What a mail server answers to a wrong password.
    .replace(/(?<=SMTP rejected request: )\$\{line\}/, '535')

  for (const words of advice.flatMap(([known]) => wordings(known))) assert.ok(words.test(written), String(words))
  for (const [screen, known] of Object.entries(knownOnScreens))
    for (const words of known) {
      // Checked both ways: the screen must still look for the words, and the back end must still
      // write them.
      assert.ok(textOf(`src/ui/${screen}`).includes(words), `${screen} no longer knows: ${words}`)
      assert.ok(written.includes(words), `${screen} waits in vain for: ${words}`)
    }
  // The translation marks its gap with a brace, the source with a dollar sign and a brace, so the
  // first is rewritten into the second.
  assert.ok(written.includes(translations.en.tooManyAttempts.replace('{', '${')))
})

test('a mailbox that refuses the sign-in is told by the server’s code, without its long text', () => {
  for (const [reply, code] of [
    ['535 5.7.8 Username and password not accepted. For more information, go to', '(535 5.7.8)'],
    ['535 Incorrect authentication data', '(535)'],
  ] as const)
    assert.deepEqual(
      adviceFor(`SMTP rejected request: ${reply}`)?.map((told) => told.replace(/.*\. /, '')),
      [code, code],
    )
})
