/*
 * Adds spell checking to the editor: its menu, a command that toggles the preference, and the
 * marks, which start when the feature is attached.
 */
import { preferenceValue, togglePreference } from '../../controller/preferences.ts'
import type { Feature } from '../../registry.ts'
import { SpellingMenu } from './SpellingMenu.tsx'
import { desktopSpellChecker, spellingMarksOf } from './spelling.ts'

export const feature: Feature = {
  places: { 'over.spelling': SpellingMenu },
  commands: [
    {
      id: 'text.spell-check',
      label: 'Spell check',
      enabled: () => desktopSpellChecker() !== undefined,
      checked: (ed) => preferenceValue(ed.ui.get(), 'spellCheck'),
      run: (ed) => togglePreference(ed, 'spellCheck'),
    },
  ],
  attach: (ed) => {
    // Called for its effect: the service is created with the file.
    spellingMarksOf(ed)
    return undefined
  },
}
