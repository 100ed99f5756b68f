/** Worker that checks spelling. */
import { type Dictionary, loadHunspell } from './hunspell.ts'
import { type Language, Speller } from './speller.ts'
import { readStartData } from './start-worker.ts'
import { createWordLookup } from './word-list.ts'

/**
 * The id comes back unchanged in the reply, because requests are handled concurrently and a later
 * one can be answered first. A string asks for suggestions, an array asks which of its words are
 * misspelled.
 */
export type SpellingRequest = [id: number, words: readonly unknown[] | string]
export type SpellingReply = [id: number, answer: boolean[] | string[]]

/** Words that are common in designs but missing in the dictionaries: technical terms and placeholder text. */
const ADDED_WORDS: Readonly<Record<Language, string>> = {
  en: `autocomplete autoplay backend chatbot checkboxes dropdown dropdowns ebook favicon frontend fullscreen
    grayscale influencer kerning keyframe keyframes Mirelo mockup mockups moodboard navbar onboarding personalization
    scalable signin signup tooltip tooltips unfollow viewport webpage whitespace wifi wireframe wireframes
    lorem ipsum amet consectetur adipiscing eiusmod tempor incididunt labore dolore aliqua enim minim veniam quis
    nostrud exercitation ullamco laboris nisi aliquip commodo consequat duis aute irure reprehenderit voluptate velit
    esse cillum fugiat nulla pariatur excepteur sint occaecat cupidatat proident sunt culpa officia deserunt mollit
    laborum`,
  tr: 'eposta hikâye hikâyeler',
}
const fetchDictionaryFile = async (name: string) => {
  const answer = await fetch(`/_shell/${name}`)
  // `fetch` also resolves for statuses such as 404, so without this check an error page would be
  // read as a dictionary. The rejection reaches `Speller`, which then forgets the dictionary and
  // loads it again on the next request.
  if (!answer.ok) throw new Error(`${name}: ${answer.status}`)
  return new Uint8Array(await answer.arrayBuffer())
}

const hunspell = loadHunspell()

async function loadDictionary(language: Language): Promise<Dictionary> {
  const [affixes, words] = await Promise.all([
    fetchDictionaryFile(`${language}.aff`),
    fetchDictionaryFile(`${language}.words`),
  ])
  // The English list spans several indented lines, so it is split at any run of whitespace rather
  // than at single spaces.
  const added = ADDED_WORDS[language].split(/\s+/)
  const whole = async () => (await hunspell)(affixes, words, added)
  if (language !== 'tr') return whole()
  // loading the whole Turkish dictionary takes long, and only suggestions need it
  let read: Promise<Dictionary> | undefined
  // `knows` comes from the lookup in the raw bytes, so checking Turkish words doesn't wait for
  // `hunspell`.
  return {
    ...createWordLookup(affixes, words, added),
    // The promise is stored before it is awaited, so simultaneous requests share one load.
    suggest: async (word) => (await (read ??= whole())).suggest(word),
  }
}

const speller = new Speller((readStartData() as { first: Language }).first, loadDictionary)

self.onmessage = async ({ data: [id, asked] }: MessageEvent<SpellingRequest>) => {
  // This stays empty if the request fails, so the page still gets a reply for its id.
  let answer: SpellingReply[1] = []
  try {
    answer = await (typeof asked === 'string' ? speller.suggest(asked) : speller.areMisspelled(asked))
  } catch (error) {
    // without a dictionary, no word is reported as wrong
    console.error('spelling:', error)
  }
  self.postMessage([id, answer] satisfies SpellingReply)
}
