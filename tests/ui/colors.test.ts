/*
 * Checks that brand colours are kept as chosen while the inks and texts derived from them stay
 * readable.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  brandPalette,
  contrastRatio,
  ensureContrast,
  normalizeHexColor,
  readableTextOn,
} from '../../src/ui/kit/format/colors.ts'

test('brand colours stay as chosen and get readable texts', () => {
  assert.deepEqual(brandPalette(undefined, null), {
    primary: '#1D4ED8',
    secondary: '#0F172A',
    primaryInk: '#1D4ED8',
    onPrimary: '#FFFFFF',
    onSecondary: '#FFFFFF',
    previewText: '#FFFFFF',
    primaryAdjusted: false,
  })
  // Yellow is kept as the brand colour, but as ink on white it is darkened and reported as
  // adjusted. The second colour lacks its # and falls back to the default.
  const yellow = brandPalette('#ffff00', '1d4ed8')
  assert.deepEqual(
    [yellow.primary, yellow.secondary, yellow.primaryInk, yellow.onPrimary, yellow.primaryAdjusted],
    ['#FFFF00', '#0F172A', '#6F7419', '#0F172A', true],
  )
})

test('a colour that white paper would swallow is strengthened just enough', () => {
  // White changes a lot, the middle grey only slightly, and the dark default not at all.
  assert.deepEqual(
    ['#FFFFFF', '#777777', '#0F172A'].map((color) => ensureContrast(color)),
    ['#6F747F', '#727273', '#0F172A'],
  )
  assert.equal(normalizeHexColor(' #abc ', '#000000'), '#AABBCC')
  assert.equal(normalizeHexColor('#12345', '#000000'), '#000000')
  assert.deepEqual(['#0F172A', '#FFFFFF'].map(readableTextOn), ['#FFFFFF', '#0F172A'])
  assert.equal(contrastRatio('#FFFFFF', '#000000'), 21)
  assert.equal(contrastRatio('#777777', '#777777'), 1)
})
