/*
 * Checks the token numbers that `createTokenizer` gives for two tiny vocabularies, one WordPiece
 * and one BPE. A token's number is its position in the `numbered` list.
 */
import { expect, test } from 'vitest'
import { createTokenizer, type TokenizerFile } from './tokenizer.ts'

const numbered = (...tokens: string[]) => Object.fromEntries(tokens.map((token, i) => [token, i]))

const sentences: TokenizerFile = {
  model: {
    type: 'WordPiece',
    vocab: numbered('[UNK]', '[CLS]', '[SEP]', 'log', '##in', 'giris', 'ekran', '##i', '.', '世'),
  },
  post_processor: {
    single: [{ SpecialToken: { id: '[CLS]' } }, {}, { SpecialToken: { id: '[SEP]' } }],
    special_tokens: { '[CLS]': { ids: [1] }, '[SEP]': { ids: [2] } },
  },
}

const labels: TokenizerFile = {
  model: {
    type: 'BPE',
    vocab: numbered(
      '<end>',
      '<start>',
      'l',
      'o',
      'lo',
      'g</w>',
      'log</w>',
      "'",
      's</w>',
      "'s</w>",
      'Å',
      'Ħ</w>',
    ),
    merges: ['l o', ['lo', 'g</w>'], "' s</w>"],
    unk_token: '<end>',
    end_of_word_suffix: '</w>',
  },
  post_processor: { cls: ['<start>', 1], sep: ['<end>', 0] },
}

// "Login." becomes `log` (3), `##in` (4) and `.` (8), between the start 1 and the end 2. Case,
// accents and repeated spaces make no difference, and an unknown word becomes a single 0.
test.each([
  ['Login.', [1, 3, 4, 8, 2]],
  ['Giriş  EKRANİ', [1, 5, 6, 7, 2]],
  ['世log', [1, 9, 3, 2]],
  ['nothing', [1, 0, 2]],
  ['', [1, 2]],
])('the sentence model converts %j to %j', (text, ids) => {
  expect(createTokenizer(sentences, 512)(text)).toEqual(ids)
})

// "Ń" is lowercased first: the UTF-8 bytes of "ń" are C5 and 84, which the vocabulary writes as
// `Å` and `Ħ`.
test.each([
  ["LOG's", [1, 6, 9, 0]],
  ['lolog', [1, 4, 6, 0]],
  // each of this character's two bytes is a separate token
  ['Ń', [1, 10, 11, 0]],
])('the image-text model converts %j to %j', (text, ids) => {
  expect(createTokenizer(labels, 77)(text)).toEqual(ids)
})

test('a long text is cut off, but keeps the closing token', () => {
  // The limit of 4 includes both special tokens, which leaves room for two words.
  expect(createTokenizer(sentences, 4)('log log log log')).toEqual([1, 3, 3, 2])
})
