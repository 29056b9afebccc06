/** What comes along with a copied text: soft hyphens, marks of direction, blanks without a width. */
const unseen = /[\u00ad\u061c\u200b\u200e\u200f\u202a-\u202e\u2060-\u206f\ufeff]/g
/** Joiners shape the words of some scripts, and emoji. Behind a Latin letter or a blank they do nothing. */
const idleJoiners = /(?<![^\s\p{ASCII}\p{Script=Latin}])[\u200c\u200d]+/gu

/** A name as somebody would type it who reads it. Copied names look the same, and would not be found by what is typed. */
export function asTyped(name: string): string {
  const seen = name.normalize('NFC').replace(unseen, '').replace(idleJoiners, '')
  return seen.replace(/\s+/g, ' ').trim()
}
