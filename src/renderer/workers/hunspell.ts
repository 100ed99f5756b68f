import startModule, { type HunspellModule } from 'hunspell-asm/dist/esm/lib/browser/hunspell.js'

/** The dictionary of a language. */
export interface Dictionary {
  knows(word: string): boolean
  /** Returns the words that the user probably meant, best match first. */
  suggest(word: string): string[] | Promise<string[]>
}

export type DictionaryLoader = (
  affixes: Uint8Array,
  words: Uint8Array,
  added: readonly string[],
) => Dictionary

/**
 * Starts the spell checker's WebAssembly module and removes its `then` method. Otherwise, JavaScript would take the
 * module for a promise, and waiting for it would never end.
 */
const startHunspellModule = () =>
  new Promise<Omit<HunspellModule, 'then'>>((ready) => {
    startModule().then(({ then: _, ...module }) => ready(module))
  })

/**
 * Starts the spell checker. Returns a function that loads a dictionary. The checker's functions take texts by their
 * address in the WebAssembly memory, so each text is copied there first.
 */
export async function loadHunspell(): Promise<DictionaryLoader> {
  const { FS, cwrap, allocateUTF8, UTF8ToString, getValue, _malloc, _free } = await startHunspellModule()
  const create = cwrap('Hunspell_create', 'number', ['number', 'number'])
  const spell = cwrap('Hunspell_spell', 'number', ['number', 'number'])
  const suggest = cwrap('Hunspell_suggest', 'number', ['number', 'number', 'number'])
  const freeList = cwrap('Hunspell_free_list', null, ['number', 'number', 'number'])
  const add = cwrap('Hunspell_add', 'number', ['number', 'number'])

  const withText = <T>(text: string, run: (at: number) => T): T => {
    const at = allocateUTF8(text)
    try {
      return run(at)
    } finally {
      _free(at)
    }
  }

  return (affixes, words, added) => {
    FS.writeFile('/affixes', affixes)
    FS.writeFile('/words', words)
    const own = withText('/affixes', (a) => withText('/words', (b) => create(a, b)))
    FS.unlink('/affixes')
    FS.unlink('/words')
    for (const word of added) withText(word, (at) => add(own, at))
    return {
      knows: (word) => withText(word, (at) => spell(own, at) !== 0),
      suggest(word) {
        const list = _malloc(4)
        const count = withText(word, (at) => suggest(own, list, at))
        const first = getValue(list, '*')
        const found = Array.from({ length: count }, (_, i) => UTF8ToString(getValue(first + 4 * i, '*')))
        freeList(own, list, count)
        _free(list)
        return found
      },
    }
  }
}
