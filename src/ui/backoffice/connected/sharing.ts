import type { Bilingual } from '../../text/texts.ts'

/** What an owner may share with the cloud, each domain with its name and what goes along with it. */
export const cloudSharingCategories = [
  {
    domain: 'inventory',
    name: ['Inventory and products', "Ububiko n'ibicuruzwa"],
    help: ['Products, categories and stock changes.', 'Ibicuruzwa, ibyiciro n’impinduka z’ububiko.'],
  },
  {
    domain: 'sales',
    name: ['Sales and receipts', 'Ibyagurishijwe n’inyemezabwishyu'],
    help: ['Sales history and receipt records.', 'Amateka y’ibyagurishijwe n’inyemezabwishyu.'],
  },
  {
    domain: 'customers',
    name: ['Customers and credit', "Abakiriya n'imyenda"],
    help: ['Customer accounts, balances and collections.', 'Konti z’abakiriya, imyenda n’ubwishyu.'],
  },
  {
    domain: 'finance',
    name: ['Finance and expenses', 'Imari n’amafaranga yasohotse'],
    help: ['Authorized finance and operating expenses.', 'Imari yemerewe n’amafaranga y’ibikorwa.'],
  },
  {
    domain: 'trading',
    name: ['Quotations and tenders', 'Devis n’amasoko'],
    help: ['Quotation and tender workflows.', 'Ibikorwa bya devis n’amasoko.'],
  },
  {
    domain: 'settings',
    name: ['Business settings', 'Igenamiterere ry’ubucuruzi'],
    help: ['Business name, taxes and other settings.', 'Izina ry’ubucuruzi, imisoro n’ibindi.'],
  },
] as const satisfies readonly { readonly domain: string; readonly name: Bilingual; readonly help: Bilingual }[]
