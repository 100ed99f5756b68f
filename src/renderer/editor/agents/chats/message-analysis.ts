/** Analyses a user's message: whether it asks for an image, and which title suits its chat. */

const splitWords = (text: string) => text.split(/\s+/).filter(Boolean)

const PICTURES = {
  english: splitWords(
    'image picture photo photograph photography illustration artwork rendering wallpaper portrait drawing',
  ),
  turkish: splitWords('resim resm görsel gorsel foto illüstrasyon illustrasyon çizim cizim'),
}
const DRAW = { english: splitWords('draw sketch illustrat render'), turkish: ['çiz(?!gi)', 'ciz(?!gi)'] }
const SHAPES = {
  english: splitWords(
    'line arrow rectangle square circle ellipse triangle polygon star shape frame box boxe border divider icon button',
  ),
  turkish: splitWords(
    'çizgi cizgi dikdörtgen dikdortgen kare daire çember elips üçgen yıldız şekil şekl çerçeve kutu ikon buton düğme',
  ),
  whole: splitWords('ok oku okla oklar okları'),
}
const MAKE = {
  english: splitWords('generat creat render illustrat produc design add put insert plac fill replac'),
  turkish: splitWords('üret uret oluştur olustur tasarla koy ekle doldur değiştir degistir'),
}
const ACT_ON = {
  english: splitWords(
    'delet remov hid hide mov align resiz renam crop export download rotat flip bigger smaller larger scal blur describ what which where',
  ),
  turkish: [
    ...splitWords('kaldır gizle hizala büyüt küçült döndür kırp bulanık nerede hangi nedir anlat'),
    'dışa aktar',
    'yeniden adlandır',
  ],
  whole: splitWords('sil silin siler silebilir taşı taşır taşıyın'),
}

/**
 * Returns a function that checks whether a text contains one of these words. `english` words also match with common
 * endings, `turkish` words with any ending, and `whole` words only exactly.
 */
function createWordMatcher({
  english,
  turkish,
  whole = [],
}: {
  english: string[]
  turkish: string[]
  whole?: string[]
}) {
  const forms = [
    `(?:${english.join('|')})(?:e|es|ed|d|s|ing|ting)?(?![\\p{L}\\p{N}])`,
    `(?:${turkish.join('|')})`,
    ...(whole.length > 0 ? [`(?:${whole.join('|')})(?![\\p{L}\\p{N}])`] : []),
  ]
  const pattern = new RegExp(`(?<![\\p{L}\\p{N}])(?:${forms.join('|')})`, 'u')
  return (text: string) => pattern.test(text)
}

const asksToDraw = createWordMatcher(DRAW)
const mentionsShape = createWordMatcher(SHAPES)
const mentionsImage = createWordMatcher(PICTURES)
const asksToCreate = createWordMatcher(MAKE)
const asksToEdit = createWordMatcher(ACT_ON)

/** Whether a message asks for an image that has to be generated. */
export function asksForImage(prompt: string): boolean {
  // Converting the Turkish İ to lower case leaves its dot as a separate character, so remove it.
  const text = prompt.toLowerCase().replaceAll('\u0307', '')
  if (asksToDraw(text) && !mentionsShape(text)) return true
  return mentionsImage(text) && (asksToCreate(text) || !asksToEdit(text))
}

const RATIO = /^\s*(\d+(?:\.\d+)?)\s*[:x/×]\s*(\d+(?:\.\d+)?)\s*$/i
const isPositive = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0

/**
 * Returns the aspect ratio (width divided by height) of the image that a tool call requests, limited to between 1:4 and
 * 4:1.
 */
export function requestedAspectRatio(toolArgs: unknown): number {
  const given = (toolArgs ?? {}) as Record<string, unknown>
  const ratio = given.aspect_ratio ?? given.aspectRatio ?? given.AspectRatio
  const within = (aspect: number) => Math.min(4, Math.max(0.25, aspect))
  if (typeof ratio === 'string') {
    const [, width, height] = RATIO.exec(ratio) ?? []
    return Number(height) > 0 ? within(Number(width) / Number(height)) : 1
  }
  if (isPositive(ratio)) return within(ratio)
  const { width, height } = given
  return isPositive(width) && isPositive(height) ? within(width / height) : 1
}

const TITLE_CHARS = 40
const TITLE_WORDS = 6
/** Phrases at the start of a request that don't say what it is about. */
const FILLER =
  /^(?:(?:please|hey|hi|hello|can you|could you|i want you to|i'd like you to|lütfen|merhaba)[\s,!]+)+/i

/** Returns a title for a chat, taken from its first message. Empty if the message contains nothing suitable. */
export function createChatTitle(text: string): string {
  const plain = text.replace(/\s+/g, ' ').trim().replace(FILLER, '')
  const [sentence = ''] = plain.split(/(?<=[.!?:])\s/)
  const [first = '', ...rest] = sentence.replace(/[.!?:,;…]+$/, '').split(' ')
  let title = first
  for (const word of rest.slice(0, TITLE_WORDS - 1)) {
    if (`${title} ${word}`.length > TITLE_CHARS) break
    title += ` ${word}`
  }
  title = title
    .slice(0, TITLE_CHARS)
    .replace(/[,;:–—-]+$/, '')
    .trim()
  return title.charAt(0).toLocaleUpperCase() + title.slice(1)
}
