const STRONG_LETTER = /[\p{L}\u200e\u200f\u061c]/u
const RIGHT_TO_LEFT =
  /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}\p{Script=Adlam}\u200f\u061c]/u

/**
 * Returns the writing direction of a paragraph, which depends on its first letter. Returns null if there is no letter.
 */
export function directionOfParagraph(paragraph: string): 'LTR' | 'RTL' | null {
  const letter = STRONG_LETTER.exec(paragraph)?.[0]
  return letter ? (RIGHT_TO_LEFT.test(letter) ? 'RTL' : 'LTR') : null
}

interface TextWithDirection {
  characters?: string
  lines?: readonly { directionalityIntent?: string }[]
}

/**
 * Returns the writing direction of a text's first paragraph. If the user hasn't set one, it depends on the first
 * letter.
 */
export function directionOfText({ characters = '', lines }: TextWithDirection = {}): 'LTR' | 'RTL' {
  const set = lines?.[0]?.directionalityIntent
  if (set === 'LTR' || set === 'RTL') return set
  return directionOfParagraph(characters.split('\n', 1)[0]!) ?? 'LTR'
}
