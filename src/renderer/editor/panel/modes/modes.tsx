/*
 * Offers a menu button and panel rows for the variable modes of layers or of a page. `modesAt`
 * supplies the state of each collection for a ref, and both controls write with `setExplicitMode`,
 * passing null to go back to the inherited mode. The rows keep their states in a memo that follows
 * the document version, while the menu reads them when its entries are requested. A row lasts only
 * as long as all refs have an explicit mode in its collection.
 */
import { useMemo } from 'react'
import { Icon, IconButton, MenuButton, MIXED, PropertyRow, Select, useT } from '../../../design/index.ts'
import { BUT_PLACES, useDocumentVersion, useEditor } from '../../controller/hooks.ts'
import { type ModeAt, modesAt, setExplicitMode } from '../../variables/binding.ts'
import { modeCollections } from '../../variables/collections.ts'
import type { EditorCollection } from '../../variables/variable-index.ts'
import { mixed } from '../mixed.ts'
import type { PageSectionProps } from '../places.ts'
import { useAssets } from '../variables/pills.tsx'

interface Props {
  /** Ids of layers, or of a page. */
  refs: readonly string[]
}

function useVariableModes(refs: readonly string[]): ReadonlyMap<string, ModeAt>[] {
  const ed = useEditor()
  const assets = useAssets()
  const version = useDocumentVersion(BUT_PLACES)
  // Joined so that the memo compares the ids themselves rather than the array, which callers may
  // create anew on each render. An empty list gives an empty key and thus no states.
  const key = refs.join()
  return useMemo(
    () => (assets && version >= 0 && key ? key.split(',').map((ref) => modesAt(ed, ref)) : []),
    [ed, key, assets, version],
  )
}

/**
 * Names the mode shown in brackets after "Auto". An unknown or missing inherited id gives the name
 * of the first mode.
 */
const inheritedModeName = ({ modes }: EditorCollection, state: ModeAt | undefined): string =>
  (modes.find(({ id }) => id === state?.inherited) ?? modes[0])?.name ?? ''

/**
 * Keeps the id of a submenu distinct from its items' ids, which have the form `collection|mode`.
 */
const SUBMENU_PREFIX = 'submenu:'

/** Menu for choosing the variable modes of layers or of a page. They apply to everything inside. */
export function ApplyModeButton({ refs }: Props) {
  const t = useT()
  const ed = useEditor()
  // render the button again when variables change
  useAssets()
  const collections = modeCollections(ed)
  // This return has to stay below the hooks, which must run in the same order on each render.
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
          // Reads the first ref alone, so for a mixed selection the check mark shows that layer's
          // mode. "Auto" is checked when the mode isn't explicit, even if the inherited mode is
          // also in the list.
          const state = modesAt(ed, refs[0] as string).get(id)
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
        // The part after the bar is a mode id or the word "auto", so no mode may have "auto" as
        // its id. "c1|auto" clears c1, and "c1|m2" chooses m2.
        const [collection = '', choice = 'auto'] = entry.split('|')
        setExplicitMode(ed, refs, collection, choice === 'auto' ? null : choice)
      }}
    >
      <Icon name="24.variable.mode.small" />
    </MenuButton>
  )
}

/** Rows for the variable modes that were chosen for the layers or the page themselves, rather than inherited. */
export function ModeRows({ refs }: Props) {
  const t = useT()
  const ed = useEditor()
  const { collections, library } = useAssets()
  const states = useVariableModes(refs)
  if (states.length === 0) return null
  // One ref without an explicit mode is enough to drop a collection: if it is set on layer 1 but
  // inherited on layer 2, there is no row.
  return [...collections, ...library.collections]
    .filter(({ id }) => states.every((state) => state.get(id)?.explicit))
    .map((collection) => {
      const { id, name, modes } = collection
      const value = mixed(states.map((state) => state.get(id)?.mode ?? ''))
      // When the modes differ, the select needs a value that matches an option, so "mixed" is used
      // and a disabled option with that value is added.
      const differ = value === MIXED
      return (
        <PropertyRow
          key={id}
          action={
            <IconButton
              icon="24.minus.small"
              label={t('Remove variable mode')}
              onClick={() => setExplicitMode(ed, refs, id, null)}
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
            onChange={(choice) => setExplicitMode(ed, refs, id, choice === 'auto' ? null : choice)}
          />
        </PropertyRow>
      )
    })
}

/**
 * Wraps the page id in a list, so that pages and layers share the same code.
 */
export const PageModeButton = ({ page }: PageSectionProps) => <ApplyModeButton refs={[page]} />
export const PageModeRows = ({ page }: PageSectionProps) => <ModeRows refs={[page]} />
