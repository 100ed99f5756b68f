/**
 * Converts texts to tokens, the numbers that text models read. The rules are in the `tokenizer.json` file of each
 * model.
 */

type Special = readonly [token: string, id: number]

export interface TokenizerFile {
  model: {
    type: string
    vocab: Record<string, number>
    merges?: readonly (string | readonly [string, string])[]
    unk_token?: string
    continuing_subword_prefix?: string
    end_of_word_suffix?: string
    max_input_chars_per_word?: number
  }
  post_processor?: {
    cls?: Special
    sep?: Special
    single?: readonly { SpecialToken?: { id: string } }[]
    special_tokens?: Record<string, { ids: readonly number[] }>
  } | null
}

export type Tokenizer = (text: string) => number[]

/**
 * Returns a function that converts texts to tokens. Each text gets at most `maxTokens` tokens, including the special
 * ones before and after it. If the text is too long, its end is cut off, but the special tokens stay.
 */
export function createTokenizer(file: TokenizerFile, maxTokens: number): Tokenizer {
  const { type } = file.model
  const cut =
    type === 'BPE'
      ? createBytePairTokenizer(file.model)
      : type === 'WordPiece'
        ? createWordPieceTokenizer(file.model)
        : null
  if (!cut) throw new Error(`No tokenizer of the kind "${type}" is known.`)
  const [before, after] = specialTokensAround(file)
  return (text) => {
    const room = Math.max(0, maxTokens - before.length - after.length)
    return [...before, ...cut(text).slice(0, room), ...after]
  }
}

/** Returns the special tokens that the model expects before and after each text. */
function specialTokensAround({ post_processor }: TokenizerFile): [readonly number[], readonly number[]] {
  const { cls, sep, single, special_tokens } = post_processor ?? {}
  if (cls && sep) return [[cls[1]], [sep[1]]]
  const text = single?.findIndex(({ SpecialToken }) => !SpecialToken) ?? -1
  const ids = (parts: NonNullable<typeof single>) =>
    parts.flatMap(({ SpecialToken }) => special_tokens?.[SpecialToken?.id ?? '']?.ids ?? [])
  return text < 0 ? [[], []] : [ids(single!.slice(0, text)), ids(single!.slice(text + 1))]
}

const SYMBOLS = String.raw`\p{P}$+<=>^\x60|~`
const WORDS = new RegExp(`[${SYMBOLS}]|[^\\s${SYMBOLS}]+`, 'gu')
const IDEOGRAPHS =
  /[\u{3400}-\u{4dbf}\u{4e00}-\u{9fff}\u{f900}-\u{faff}\u{20000}-\u{2ceaf}\u{2f800}-\u{2fa1f}]/gu

/**
 * Returns a tokenizer for models of the type WordPiece. It converts texts to lower case without accents, and splits
 * each word into the longest parts that the model knows.
 */
function createWordPieceTokenizer({ vocab, ...model }: TokenizerFile['model']): Tokenizer {
  const { unk_token = '[UNK]', continuing_subword_prefix = '##', max_input_chars_per_word = 100 } = model
  const unknown = vocab[unk_token] ?? 0
  const known = new Map(Object.entries(vocab))
  const word = (letters: readonly string[]): number[] => {
    if (letters.length > max_input_chars_per_word) return [unknown]
    const ids: number[] = []
    for (let from = 0; from < letters.length; ) {
      let to = letters.length
      let id: number | undefined
      for (; to > from; to--) {
        id = known.get((from > 0 ? continuing_subword_prefix : '') + letters.slice(from, to).join(''))
        if (id !== undefined) break
      }
      if (id === undefined) return [unknown]
      ids.push(id)
      from = to
    }
    return ids
  }
  return (text) => {
    const plain = text
      .replace(/\s/g, ' ')
      .replace(/[\p{C}\ufffd]/gu, '')
      .replace(IDEOGRAPHS, ' $& ')
      .normalize('NFD')
      .replace(/\p{Mn}/gu, '')
      .toLowerCase()
    return (plain.match(WORDS) ?? []).flatMap((each) => word([...each]))
  }
}

const PARTS = /'s|'t|'re|'ve|'m|'ll|'d|\p{L}+|\p{N}|[^\s\p{L}\p{N}]+/gu

/**
 * Returns a visible character for each of the 256 byte values. The model's vocabulary is written in these characters.
 */
function byteToCharacterTable(): string[] {
  const letters: string[] = []
  let next = 256
  for (let byte = 0; byte < 256; byte++) {
    const isSeen = (byte > 32 && byte < 127) || (byte > 160 && byte !== 173)
    letters.push(String.fromCharCode(isSeen ? byte : next++))
  }
  return letters
}

/**
 * Returns a tokenizer for models of the type BPE. It splits words into bytes and then joins neighbouring parts step by
 * step, starting with the pairs that come first in the model's list.
 */
function createBytePairTokenizer({ vocab, merges = [], ...model }: TokenizerFile['model']): Tokenizer {
  const { unk_token = '', end_of_word_suffix = '' } = model
  const known = new Map(Object.entries(vocab))
  const rank = new Map(merges.map((pair, i) => [typeof pair === 'string' ? pair : pair.join(' '), i]))
  const letters = byteToCharacterTable()
  const utf8 = new TextEncoder()
  const word = (part: string): number[] => {
    const tokens = Array.from(utf8.encode(part), (byte) => letters[byte]!)
    tokens.push(tokens.pop()! + end_of_word_suffix)
    while (tokens.length > 1) {
      let [best, at] = [Number.POSITIVE_INFINITY, -1]
      for (let i = 0; i + 1 < tokens.length; i++) {
        const learnt = rank.get(`${tokens[i]} ${tokens[i + 1]}`) ?? Number.POSITIVE_INFINITY
        if (learnt < best) [best, at] = [learnt, i]
      }
      if (at < 0) break
      tokens.splice(at, 2, tokens[at]! + tokens[at + 1]!)
    }
    return tokens.flatMap((token) => known.get(token) ?? known.get(unk_token) ?? [])
  }
  return (text) => (text.normalize('NFC').toLowerCase().match(PARTS) ?? []).flatMap(word)
}
