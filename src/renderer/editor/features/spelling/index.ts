import { preferenceValue, togglePreference } from '../../controller/preferences.ts'
import type { Feature } from '../../registry.ts'
import { SpellingMenu } from './SpellingMenu.tsx'
import { spellChecker, spellingOf } from './spelling.ts'

export const feature: Feature = {
  places: { 'over.spelling': SpellingMenu },
  commands: [
    {
      id: 'text.spell-check',
      label: 'Spell check',
      enabled: () => spellChecker() !== undefined,
      checked: (ed) => preferenceValue(ed.ui.get(), 'spellCheck'),
      run: (ed) => togglePreference(ed, 'spellCheck'),
    },
  ],
  attach: (ed) => {
    spellingOf(ed)
    return undefined
  },
}
