/*
 * Holds the starting values of the setup form and derives the form's types from them, so a key
 * added to the object is at once part of `Setup`.
 */
import type { BusinessSettings } from '../bridge.ts'
import type { Language, useFields } from '../kit/index.ts'

export type BusinessModel = BusinessSettings['businessType']
export type Preset = BusinessSettings['workspacePreset']

/**
 * The casts keep each choice typed as its full union instead of a plain string.
 */
export const emptySetup = {
  shopName: '',
  fullName: '',
  username: 'owner',
  password: '',
  language: 'en' as Language,
  primaryColor: '#1D4ED8',
  secondaryColor: '#0F172A',
  backgroundTheme: 'neutral' as BusinessSettings['backgroundTheme'],
  businessType: 'retail' as BusinessModel,
  businessCategory: '',
  businessSubcategory: '',
  workspacePreset: 'standard' as Preset,
  seedStarterData: false,
  salespersonShowStock: false,
  multipleLocations: false,
}
export type Setup = typeof emptySetup
export type SetupForm = ReturnType<typeof useFields<Setup>>
