/*
 * Compares the text tables of the UI with the index that joins them, and the two languages with
 * each other. The first three tests walk the tables as a whole, so a text added later is covered
 * without a new case. The last two look up single keys and stored codes, with stress on what an
 * unknown one gives.
 */
import assert from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { test } from 'node:test'
import { reportTitleKey } from '../../src/ui/backoffice/reports/report.ts'
import { movementTypeTextKey, stockCountStatusTextKey } from '../../src/ui/text/codeKeys.ts'
import { type TextKey, translations, translator } from '../../src/ui/text/index.ts'

test('no text is lost: neither forgotten in the index nor hidden by a namesake', async () => {
  const folder = new URL('../../src/ui/text/', import.meta.url)
  const files = readdirSync(folder).filter((file) => !['index.ts', 'texts.ts', 'codeKeys.ts'].includes(file))
  const tables = await Promise.all(files.map((file) => import(new URL(file, folder).href)))
  // A key that stands in two tables is listed twice here but once in the joined object, so the
  // sorted lists differ.
  const written = tables.flatMap((table) => Object.values<object>(table).flatMap(Object.keys))
  assert.deepEqual(written.sort(), Object.keys(translations.en).sort())
  // Some are found by a stored code, so that the compiler would not miss them.
  assert.ok(written.length >= 851)
})

test('every text stands in both languages', () => {
  const keys = Object.keys(translations.en)
  assert.deepEqual(Object.keys(translations.rw), keys)
  // A text has at least one character, no angle brackets or line breaks, and no blank at either
  // end.
  for (const [language, table] of Object.entries(translations))
    for (const [key, text] of Object.entries(table))
      assert.match(text, /^[^\s<>](?:[^<>\n]*[^\s<>])?$/, `${language} ${key}: ${text}`)

  // These words are the same in both languages; an English text merely copied would turn up here
  // too.
  const same = keys.filter((key) => translations.en[key as TextKey] === translations.rw[key as TextKey])
  assert.deepEqual(same.sort(), ['barcode', 'commande', 'commandes', 'menu', 'momo', 'rateReference', 'sku'])
})

test('a placeholder of one language stands in the other', () => {
  const placeholders = (text: string) => (text.match(/\{\w+\}/g) ?? []).sort()
  for (const key of Object.keys(translations.en) as TextKey[])
    assert.deepEqual(placeholders(translations.rw[key]), placeholders(translations.en[key]), key)
  assert.match(translator('rw')('tooManyAttempts'), /\{seconds\}\.$/)
})

test('a language that has no table reads English, and an unknown code reads nothing', () => {
  assert.equal(translator('fr')('logout'), 'Logout')
  assert.equal(translator('rw')('orderStatus_checked_out'), 'Yishyuwe')
  assert.equal(translator('en')('orderStatus_lost'), undefined)
  // Plain objects inherit this name, so a bare lookup would return a function.
  assert.equal(translator('en')('constructor' as TextKey), undefined)
})

test('stored codes find their texts, and new ones a general text', () => {
  assert.equal(movementTypeTextKey('CUSTOMER_RETURN'), 'movementCustomerReturn')
  assert.equal(movementTypeTextKey('TRANSFER'), 'other')
  assert.equal(stockCountStatusTextKey('unheard of'), 'stockCountStatusCancelled')
  assert.equal(reportTitleKey('overview'), 'reportOverview')
})
