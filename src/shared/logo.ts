/** The most characters of a stored logo: a picture of 2 MB as a data address. */
export const LONGEST_LOGO = 2_800_000

/** What other desktops take of it: with a longer logo none could join the business. */
export const LONGEST_SHARED_LOGO = 500_000

/** A logo as the settings keep it. */
export const storedLogoPattern = /^data:image\/(png|jpeg|webp);base64,([A-Za-z0-9+/=]+)$/
