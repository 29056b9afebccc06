/*
 * Holds the wording of the tax screens in one constant, each entry a pair with English first and
 * Kinyarwanda second. Callers spread a pair into l(...), so the order within it must stay.
 */
import type { Texts } from '../../text/texts.ts'

/**
 * The const assertion keeps each entry a tuple of exactly two texts, which is what lets it be
 * spread into separate arguments. The satisfies clause checks the shape without widening those
 * types.
 */
export const taxPolicyTexts = {
  title: ['Product tax treatment', 'Uko imisoro ikoreshwa ku bicuruzwa'],
  subtitle: [
    'Owner policies apply to new transactions only. Historical receipts are never recalculated.',
    'Amategeko mashya akurikizwa ku bucuruzi bushya gusa; inyemezabuguzi za kera ntizihinduka.',
  ],
  choose: ['Choose approved tax group', 'Hitamo itsinda ry’umusoro'],
  scope: ['Apply to', 'Shyira kuri'],
  product: ['Product', 'Igicuruzwa'],
  category: ['Category', 'Icyiciro'],
  business: ['Business default', 'Amategeko rusange'],
  save: ['Apply policy', 'Emeza amategeko'],
  create: ['Create tax group', 'Shyiraho itsinda ry’umusoro'],
  name: ['Group name', 'Izina ry’itsinda'],
  treatment: ['Treatment', 'Ubwoko bw’umusoro'],
  rate: ['Rate (%)', 'Igipimo (%)'],
  mode: ['Price includes tax?', 'Igiciro kirimo umusoro?'],
  status: ['Resolved policy', 'Umusoro ukoreshwa'],
  unconfigured: ['No tax policy configured', 'Nta musoro wagenwe'],
  defaultFirst: [
    'First, under “Product taxes”, the Owner creates a group for all other goods and gives it to “Business default”. Without it, they couldn’t be sold.',
    'Muri “Imisoro”, nyir’ubucuruzi abanza gushyiraho itsinda ry’ibindi bicuruzwa byose, akariha “Amategeko rusange”. Bitabaye ibyo, ntibyagurishwa.',
  ],
  reason: ['Configuration required before mixed-tax posting', 'Banza ugene umusoro'],
} as const satisfies Texts
