/*
 * Offers corrections for a misspelt word at the place of a right click. The engine's event starts
 * a request for suggestions, and the menu opens once they arrive, if the word is still selected.
 */
import { useEffect, useState } from 'react'
import { ContextMenu, type MenuEntry, useT } from '../../../design/index.ts'
import { createCommandMenuItem, runEditorCommand } from '../../commands/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { desktopSpellChecker, spellingMarksOf } from './spelling.ts'

/**
 * The prefix keeps suggestions apart from the other ids: the suggestion `learn` becomes
 * `suggestion:learn`.
 */
const SUGGESTION = 'suggestion:'
const LEARN = 'learn'
const TOGGLE = 'text.spell-check'

/** Distance in px between the pointer and the menu, so that releasing the mouse button doesn't select an entry. */
const POINTER_DISTANCE_PX = 4

interface Misspelled {
  word: string
  suggestions: readonly string[]
  x: number
  y: number
}

/**
 * The menu for a misspelt word, opened by a right click. The word is selected, so the chosen suggestion replaces it.
 */
export function SpellingMenu() {
  const t = useT()
  const ed = useEditor()
  const [menu, setMenu] = useState<Misspelled | null>(null)
  useEffect(() => {
    let asked = 0
    return ed.engine.on('CONTEXT_MENU', async ({ misspelled, x, y }) => {
      // Counted even for clicks that hit no misspelt word, so that they also cancel an older
      // request.
      const now = ++asked
      if (!misspelled) return
      const suggestions = (await desktopSpellChecker()?.suggest(misspelled)) ?? []
      // While the suggestions were loading, a newer click, a closed engine or another selection
      // may have made them useless.
      if (now !== asked || ed.engine.destroyed || ed.engine.textSelection() !== misspelled) return
      // The event's position is relative to the canvas: with the canvas at 240, an x of 100
      // becomes 340 in the window.
      const { left, top } = ed.canvas?.getBoundingClientRect() ?? { left: 0, top: 0 }
      setMenu({ word: misspelled, suggestions, x: left + x, y: top + y })
    })
  }, [ed])
  if (!menu) return null
  const { word, suggestions, x, y } = menu
  const entries: MenuEntry[] = [
    ...(suggestions.length > 0
      ? suggestions.map((label) => ({ id: `${SUGGESTION}${label}`, label }))
      : [{ header: t('No suggestions') }]),
    '-',
    { id: LEARN, label: t('Add to dictionary') },
    '-',
    createCommandMenuItem(ed, TOGGLE),
  ]
  return (
    <ContextMenu
      context
      label={t('Spelling')}
      at={{ x: x + POINTER_DISTANCE_PX, y, flipX: x - POINTER_DISTANCE_PX }}
      entries={entries}
      onSelect={(id) => {
        if (id === LEARN) spellingMarksOf(ed).addToDictionary(word)
        else if (id === TOGGLE) runEditorCommand(ed, TOGGLE)
        else ed.batch('Correct spelling', () => ed.engine.textInput(id.slice(SUGGESTION.length)))
      }}
      onClose={() => {
        setMenu(null)
        ed.focusCanvas()
      }}
    />
  )
}
