import { IconButton, useT } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { ALL_BUT_GEOMETRY, useDocumentVersion, useEditor } from '../../controller/hooks.ts'
import { useLocalAssets } from '../../panel/variables/pills.tsx'
import { setVariableMode, variableModesOfLayer } from '../../variables/binding.ts'
import type { EditorCollection, LocalAssets } from '../../variables/variable-index.ts'

/**
 * A variable collection with a mode for light and one for dark designs. `light` and `dark` are the ids of these modes.
 */
export interface ThemeCollection {
  id: string
  light: string
  dark: string
}

const LIGHT = /light|day|açık|gündüz/i
const DARK = /dark|night|koyu|gece/i

/** Returns the first collection that has a light and a dark mode, judging by the modes' names in English or Turkish. */
export function findThemeCollection(
  collections: readonly Pick<EditorCollection, 'id' | 'modes'>[],
): ThemeCollection | null {
  for (const { id, modes } of collections) {
    const light = modes.find(({ name }) => LIGHT.test(name) && !DARK.test(name))
    const dark = modes.find(({ name }) => DARK.test(name))
    if (light && dark) return { id, light: light.id, dark: dark.id }
  }
  return null
}

const themeCollectionIn = ({ collections, library }: LocalAssets): ThemeCollection | null =>
  findThemeCollection([...collections, ...library.collections])

/**
 * Returns the id of the mode, for example light or dark, that a screen currently uses. If the screen no longer exists,
 * this is the page's mode.
 */
const currentThemeMode = (ed: EditorController, theme: ThemeCollection, node: string | null) =>
  variableModesOfLayer(ed, ed.engine.readNode(node ?? '', { fields: [] }) ? node! : ed.store.page).get(
    theme.id,
  )?.mode

/** A button that switches the previewed design between light and dark, if its variables have modes for both. */
export function ThemeSwitch({ node }: { node: string | null }) {
  const ed = useEditor()
  const t = useT()
  const theme = themeCollectionIn(useLocalAssets())
  useDocumentVersion(ALL_BUT_GEOMETRY)
  if (!theme) return null
  const isDark = currentThemeMode(ed, theme, node) === theme.dark
  return (
    <IconButton
      icon={isDark ? '24.sun' : '24.moon'}
      label={isDark ? t('Show light') : t('Show dark')}
      onClick={() => {
        const exists = node !== null && ed.engine.readNode(node, { fields: [] })
        setVariableMode(ed, [exists ? node : ed.store.page], theme.id, isDark ? theme.light : theme.dark)
      }}
    />
  )
}
