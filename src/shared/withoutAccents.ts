/** "Hôtel" as "Hotel": many keyboards have no accents, and many people leave them out. */
export const withoutAccents = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .normalize('NFC')
