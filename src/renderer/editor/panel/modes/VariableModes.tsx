/*
 * Lets the user choose variable modes for layers or a page, by a menu button and by rows in the
 * panel. Both read the mode states per collection and write through `setVariableMode`, where null
 * stands for "Auto". The menu offers the collections from `collectionsWithModes`, while a row
 * appears only for a collection whose mode is set explicitly on all the refs. Two small wrappers
 * pass a page's id to the same components.
 */
import { useMemo } from 'react'
import { Icon, IconButton, MenuButton, MIXED, PropertyRow, Select, useT } from '../../../design/index.ts'
import { ALL_BUT_GEOMETRY, useDocumentVersion, useEditor } from '../../controller/hooks.ts'
import { type LayerMode, setVariableMode, variableModesOfLayer } from '../../variables/binding.ts'
import { collectionsWithModes } from '../../variables/collections.ts'
import type { EditorCollection } from '../../variables/variable-index.ts'
import { mixedValue } from '../mixed.ts'
import type { PageSectionProps } from '../places.ts'
import { useLocalAssets } from '../variables/pills.tsx'

interface Props {
  /** Ids of layers, or of a page. */
  refs: readonly string[]
}

/**
 * Returns one map per id, in the order of the ids, with the mode states keyed by collection id.
 */
function useVariableModes(layerIds: readonly string[]): ReadonlyMap<string, LayerMode>[] {
  const ed = useEditor()
  const assets = useLocalAssets()
  const version = useDocumentVersion(ALL_BUT_GEOMETRY)
  // A string compares by content, so a new array with the same ids doesn't recompute the states.
  // Ids must not contain a comma, as the key is split again below. `assets` and `version` are
  // tested there only to make the memo depend on them.
  const key = layerIds.join()
  return useMemo(
    () => (assets && version >= 0 && key ? key.split(',').map((ref) => variableModesOfLayer(ed, ref)) : []),
    [ed, key, assets, version],
  )
}

/**
 * Falls back to the collection's first mode if the inherited id is absent or not among its modes,
 * and to an empty name if it has no modes.
 */
const inheritedModeName = ({ modes }: EditorCollection, state: LayerMode | undefined): string =>
  (modes.find(({ id }) => id === state?.inherited) ?? modes[0])?.name ?? ''

const SUBMENU_PREFIX = 'submenu:'

/** Menu for choosing the variable modes of layers or of a page. They apply to everything inside. */
export function VariableModeButton({ refs }: Props) {
  const t = useT()
  const ed = useEditor()
  // render the button again when variables change
  useLocalAssets()
  const collections = collectionsWithModes(ed)
  if (refs.length === 0 || collections.length === 0) return null
  return (
    <MenuButton
      className="ds-icon-button"
      label={t('Apply variable mode')}
      tooltip
      align="end"
      entries={() =>
        collections.map((collection) => {
          const { id, name, modes } = collection
          // Only the first layer decides which entry is checked, although a choice is applied to
          // all refs. With layers in modes A and B, the menu checks A.
          const state = variableModesOfLayer(ed, refs[0] as string).get(id)
          return {
            id: SUBMENU_PREFIX + id,
            label: name,
            items: [
              {
                id: `${id}|auto`,
                label: t('Auto ({mode})', { mode: inheritedModeName(collection, state) }),
                checked: !state?.explicit,
              },
              '-' as const,
              ...modes.map((mode) => ({
                id: `${id}|${mode.id}`,
                label: mode.name,
                checked: !!state?.explicit && state.mode === mode.id,
              })),
            ],
          }
        })
      }
      onSelect={(entry) => {
        // Undoes the `collection|mode` ids built above: "c1|m2" sets mode m2 in c1, and "c1|auto"
        // passes null. A bar inside either id would cut it short.
        const [collection = '', choice = 'auto'] = entry.split('|')
        setVariableMode(ed, refs, collection, choice === 'auto' ? null : choice)
      }}
    >
      <Icon name="24.variable.mode.small" />
    </MenuButton>
  )
}

/** Rows for the variable modes that were chosen for the layers or the page themselves, rather than inherited. */
export function VariableModeRows({ refs }: Props) {
  const t = useT()
  const ed = useEditor()
  const { collections, library } = useLocalAssets()
  const states = useVariableModes(refs)
  // Without this return, `every` would be true for the empty list below, and each collection would
  // get a row.
  if (states.length === 0) return null
  return [...collections, ...library.collections]
    .filter(({ id }) => states.every((state) => state.get(id)?.explicit))
    .map((collection) => {
      const { id, name, modes } = collection
      // Two layers with modes A and A give A; A and B give MIXED, which selects the disabled
      // "Mixed" option added only in that case.
      const value = mixedValue(states.map((state) => state.get(id)?.mode ?? ''))
      const differ = value === MIXED
      return (
        <PropertyRow
          key={id}
          action={
            <IconButton
              icon="24.minus.small"
              label={t('Remove variable mode')}
              onClick={() => setVariableMode(ed, refs, id, null)}
            />
          }
        >
          <span className="design-quiet mode-name" data-mode-row={name}>
            {name}
          </span>
          <Select<string>
            variant="outlined"
            label={t('{name} mode', { name })}
            value={differ ? 'mixed' : (value as string)}
            options={[
              {
                value: 'auto',
                label: t('Auto ({mode})', { mode: inheritedModeName(collection, states[0]?.get(id)) }),
              },
              '-',
              ...modes.map((mode) => ({ value: mode.id, label: mode.name })),
              ...(differ ? [{ value: 'mixed', label: t('Mixed'), disabled: true }] : []),
            ]}
            onChange={(choice) => setVariableMode(ed, refs, id, choice === 'auto' ? null : choice)}
          />
        </PropertyRow>
      )
    })
}

/**
 * A page goes in as a list of one id. The list is new on each render, which the joined key in
 * `useVariableModes` makes harmless.
 */
export const PageModeButton = ({ page }: PageSectionProps) => <VariableModeButton refs={[page]} />
export const PageModeRows = ({ page }: PageSectionProps) => <VariableModeRows refs={[page]} />
