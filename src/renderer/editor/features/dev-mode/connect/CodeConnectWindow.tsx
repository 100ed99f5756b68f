/*
 * Lets users list, add, edit and delete the code connections of the components in a file. The
 * window opens while the UI state holds a focus, and the dialog loads all of the file's
 * connections and passes each component its own. The form keeps only what the user has changed and
 * fills in the rest from the stored connections. Saving therefore reads the connections again
 * first, merges the user's changes into them, writes the result and reloads the list before the
 * form closes.
 */
import { useCallback, useEffect, useState } from 'react'
import { type CodeConnectMapping, languageOfLabel } from '../../../../../shared/dev/connect/mapping.ts'
import { toComponentIdentifier } from '../../../../../shared/dev/connect/snapshot.ts'
import { normalizeForSearch } from '../../../../../shared/store/browse.ts'
import { errorMessageForUsers } from '../../../../../shared/store/index.ts'
import {
  Button,
  Dialog,
  EmptyState,
  IconButton,
  ScrollArea,
  SearchField,
  Select,
  showToast,
  TextArea,
  TextInput,
  useT,
} from '../../../../design/index.ts'
import { useDraft } from '../../../../form-drafts.ts'
import { ComponentPreview } from '../../../components/asset-previews.tsx'
import { componentIndexOf } from '../../../components/component-index.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import type { DevModeAccess } from '../../../source/document-source.ts'
import '../dev-mode.css'
import './connect.css'

const LABELS = [
  'React',
  'SwiftUI',
  'Compose',
  'Vue',
  'HTML',
  'Angular',
  'Web Components',
  'Storybook',
] as const
/**
 * Marks the choice of a label typed by the user. It is never stored itself, since `draftLabelOf`
 * replaces it with the typed text.
 */
const OTHER = 'Other'

/** Dialog in which components are connected to their counterparts in the developers' code. */
export function CodeConnectWindow() {
  const focus = useUi((ui) => ui.codeConnect?.focus)
  const { devMode } = useEditor().source
  // The key mounts a new dialog when the focus changes. Without it, the dialog would keep the
  // component chosen earlier, because the focus is only read as the initial state.
  return focus && devMode ? <CodeConnectDialog key={focus.join()} focus={focus} access={devMode} /> : null
}

interface Draft {
  label: string
  /** The label that the user typed, if it isn't one of `LABELS`. */
  custom: string
  /** The label of the stored connection that is being edited, or null for a new one. */
  from: string | null
  /** The fields that the user has changed. */
  own: Partial<Connection>
}
type Connection = Record<'source' | 'component' | 'instructions', string>
const NEW_DRAFT: Draft = { label: 'React', custom: '', from: null, own: {} }

/**
 * The label under which the draft would be saved. It is empty if "Other" is selected and nothing
 * but spaces was typed, which `save` rejects.
 */
const draftLabelOf = ({ label, custom }: Draft) => (label === OTHER ? custom : label).trim()

/**
 * Returns the values that the form shows: what the user has typed, and otherwise the stored connection with this label.
 * A component has at most one connection per label.
 */
function formValuesOf(
  draft: Draft,
  mappings: readonly CodeConnectMapping[],
  componentName: string,
): Connection {
  // The connection for the selected label comes first, then the one that is being edited. If the
  // user edits "Vue" and switches to "React", the form shows the stored "React" values if there
  // are any, and otherwise keeps showing those of "Vue".
  const stored =
    mappings.find(({ label }) => label === draftLabelOf(draft)) ??
    mappings.find(({ label }) => label === draft.from)
  // A name derived from the design is suggested only if nothing is stored. A stored connection
  // without a component name gives an empty field instead.
  const {
    source,
    component,
    instructions = '',
  } = stored ?? { source: null, component: toComponentIdentifier(componentName) }
  // The user's changes come last so that they win, even when a field was cleared to an empty
  // string.
  return { source: source ?? '', component: component ?? '', instructions, ...draft.own }
}

const showFailure = (error: unknown) =>
  showToast({ kind: 'error', message: errorMessageForUsers(error as Error) ?? String(error) })

function CodeConnectDialog({
  focus: initialComponentIds,
  access,
}: {
  focus: readonly string[]
  access: DevModeAccess
}) {
  const t = useT()
  const ed = useEditor()
  const fileKey = ed.source.fileKey!
  const [query, setQuery] = useState('')
  const [chosen, choose] = useState(initialComponentIds[0] ?? null)
  const [mappings, setMappings] = useState<readonly CodeConnectMapping[] | null>(null)
  // Failures are shown here and not passed on, so the returned promise also resolves when loading
  // failed. The connections loaded before then stay in place.
  const read = useCallback(() => access.mappings(fileKey).then(setMappings, showFailure), [access, fileKey])
  useEffect(() => {
    void read()
    return access.onChange((what) => what === 'codeConnect' && void read())
  }, [access, read])
  const wanted = normalizeForSearch(query.trim())
  const components = componentIndexOf(ed)
    .assets()
    .filter(({ name }) => normalizeForSearch(name).includes(wanted))
  // Looked up in the filtered list, so a search that excludes the chosen component also hides its
  // form. `chosen` itself is kept, and the form returns once the component matches again.
  const asset = components.find(({ id }) => id === chosen)
  const close = () => ed.ui.set({ codeConnect: null })
  return (
    <Dialog title={t('Connect components')} size="large" open onClose={close} className="dev-connect">
      <nav aria-label={t('Components')}>
        <SearchField label={t('Search components')} value={query} onChange={setQuery} />
        <ScrollArea>
          {components.map((each) => {
            const { id, name } = each
            // Until the connections are loaded, the count is 0 and no number is shown.
            const count = mappings?.filter(({ nodeId }) => nodeId === id).length ?? 0
            return (
              <button
                key={id}
                type="button"
                aria-current={id === chosen || undefined}
                onClick={() => choose(id)}
              >
                <ComponentPreview asset={each} size={32} />
                <span>{name}</span>
                {count > 0 && <small>{count}</small>}
              </button>
            )
          })}
        </ScrollArea>
      </nav>
      {!asset && <EmptyState title={t('Choose a component')} />}
      {/* Show the form only when the stored connections are known, because it could overwrite them otherwise. */}
      {asset && mappings && (
        <ComponentConnections
          key={asset.id}
          component={asset}
          mappings={mappings.filter(({ nodeId }) => nodeId === asset.id)}
          access={access}
          onChanged={read}
        />
      )}
    </Dialog>
  )
}

interface ConnectionsProps {
  component: { id: string; name: string }
  mappings: readonly CodeConnectMapping[]
  access: DevModeAccess
  onChanged: () => Promise<unknown>
}

/**
 * Lists the connections of one component and holds the form for adding or editing one. Connections
 * from the CLI get no buttons, because they are edited in code.
 */
function ComponentConnections({ component, mappings, access, onChanged }: ConnectionsProps) {
  const t = useT()
  const fileKey = useEditor().source.fileKey!
  // A null draft means that the form is closed. A component without connections starts with an
  // open, empty form, which for the same reason has no Cancel button. The key contains the file
  // and the component, so that each component has a draft of its own.
  const [draft, setDraft, forget] = useDraft<Draft | null>(
    `connection:${fileKey}:${component.id}`,
    mappings.length ? null : NEW_DRAFT,
  )
  const leave = () => {
    setDraft(null)
    forget()
  }
  const save = async () => {
    if (!draft) return
    const label = draftLabelOf(draft)
    if (!label) return void showToast({ kind: 'error', message: t('Choose a label') })
    // Saving under this label would replace the mapping from the CLI, since a component has at
    // most one connection per label.
    if (mappings.some((each) => each.label === label && each.origin === 'cli'))
      return void showToast({
        kind: 'error',
        message: t('This component has a mapping for that label from the CLI. Edit it in code.'),
      })
    try {
      // Load the connections again, because another user may have changed them since the dialog was opened.
      const now = (await access.mappings(fileKey)).filter(({ nodeId }) => nodeId === component.id)
      // Merges into the fresh connections, not into those on screen. If another user changed the
      // source while this user only typed instructions, the new source is kept and only the
      // instructions are replaced.
      const { source, component: name, instructions } = formValuesOf(draft, now, component.name)
      // The form has no fields for these two, so they are carried over from the connection that
      // already has this label. A new label starts without imports and is nestable.
      const { imports = [], nestable = true } = now.find((each) => each.label === label) ?? {}
      await access.setMapping({
        nodeId: component.id,
        label,
        language: languageOfLabel(label),
        source: source.trim() || null,
        component: name.trim() || null,
        imports,
        nestable,
        instructions,
      })
      // Reloads before closing the form, so that the saved connection is already in the list when
      // the form disappears.
      await onChanged()
      leave()
    } catch (error) {
      // The draft is kept after a failure, so the user can try again without retyping.
      showFailure(error)
    }
  }
  const edit = ({ label }: CodeConnectMapping) => {
    // A label outside the list goes into the text field. "Svelte", for example, becomes the label
    // "Other" with the custom text "Svelte", while `from` keeps "Svelte" so that the stored values
    // are found.
    const listed = (LABELS as readonly string[]).includes(label)
    setDraft({ label: listed ? label : OTHER, custom: listed ? '' : label, from: label, own: {} })
  }
  const change = (fields: Partial<Draft>) => draft && setDraft({ ...draft, ...fields })
  // Adds the typed field to the earlier changes. Fields that were never touched stay out of `own`
  // and go on following the stored connection.
  const type = (fields: Partial<Connection>) => draft && change({ own: { ...draft.own, ...fields } })
  const shown = draft && formValuesOf(draft, mappings, component.name)
  return (
    <ScrollArea className="dev-connections">
      <h3>{component.name}</h3>
      {mappings.map((mapping) => (
        <div key={mapping.label} className="dev-connection">
          <strong>{mapping.label}</strong>
          <span>{[mapping.component, mapping.source].filter(Boolean).join(' · ') || '—'}</span>
          {mapping.origin === 'cli' ? (
            <small>{t('From the CLI')}</small>
          ) : (
            <>
              <Button variant="ghost" onClick={() => edit(mapping)}>
                {t('Edit')}
              </Button>
              <IconButton
                icon="24.trash"
                label={t('Delete {name}', { name: mapping.label })}
                onClick={() =>
                  void access.removeMapping(component.id, mapping.label).then(onChanged, showFailure)
                }
              />
            </>
          )}
        </div>
      ))}
      {draft && shown ? (
        <form
          onSubmit={(event) => {
            // Without this, the browser would submit the form itself and load a new page.
            event.preventDefault()
            void save()
          }}
        >
          <Select
            label={t('Framework')}
            value={draft.label}
            options={[
              ...LABELS.map((value) => ({ value: value as string, label: value })),
              { value: OTHER, label: t('Other') },
            ]}
            onChange={(label) => change({ label })}
          />
          {draft.label === OTHER && (
            <TextInput
              autoFocus
              label={t('Label')}
              placeholder={t('Label')}
              value={draft.custom}
              onChange={(custom) => change({ custom })}
            />
          )}
          <label>
            {t('Component name in code')}
            <TextInput
              label={t('Component name in code')}
              value={shown.component}
              onChange={(component) => type({ component })}
            />
          </label>
          <label>
            {t('Import path or link')}
            <TextInput
              label={t('Import path or link')}
              placeholder="./Button"
              value={shown.source}
              onChange={(source) => type({ source })}
            />
          </label>
          <label>
            {t('Instructions for developers and agents')}
            <TextArea
              label={t('Instructions for developers and agents')}
              minRows={3}
              value={shown.instructions}
              onChange={(instructions) => type({ instructions })}
            />
          </label>
          <div className="dev-actions">
            <Button variant="primary" type="submit">
              {t('Save')}
            </Button>
            {mappings.length > 0 && <Button onClick={leave}>{t('Cancel')}</Button>}
          </div>
        </form>
      ) : (
        <Button icon="24.plus.small" onClick={() => setDraft(NEW_DRAFT)}>
          {t('Add a connection')}
        </Button>
      )}
    </ScrollArea>
  )
}
