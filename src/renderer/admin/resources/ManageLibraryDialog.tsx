/*
 * Loads one library and edits its settings for a chosen place, which is either the organisation or
 * a workspace. The chosen place determines the scope, the scope picks the settings row to show,
 * and save sends each change with that same scope. For the organisation a default is a plain
 * switch, while a workspace can also inherit. Turning on a default for a library published to one
 * team first goes through a confirmation, which takes the place of the settings until it is
 * closed.
 */
import { useState } from 'react'
import type {
  LibraryInfo,
  LibraryScope,
  LibrarySettingInput,
} from '../../../shared/cloud/orgs/library-plugin-records.ts'
import { LIBRARY_EDITOR_TYPES, type LibraryEditorType } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { Select, Switch } from '../../design/index.ts'
import { useAdmin, useAdminData, useStorePart } from '../admin-state.ts'
import { ConfirmDialog, Field, InfoDialog } from '../dialogs.tsx'
import { FILE_TYPE_LABEL, formatCount } from '../labels.ts'
import type { OrganisationNames } from './use-names.ts'

interface ManageLibraryDialogProps {
  libraryKey: string
  names: OrganisationNames
  onClose: () => void
}

/** Changes a library's settings for the whole organisation or for one workspace. Every change is saved immediately. */
export function ManageLibraryDialog({ libraryKey, names, onClose }: ManageLibraryDialogProps) {
  const { orgId, run, workspace } = useAdmin()
  const libraries = useStorePart('orgLibraries')
  const { data: library } = useAdminData(() => libraries.get(orgId, libraryKey), [orgId, libraryKey])
  // A workspace admin starts at their own workspace, others at the organisation. The format must
  // match the values in places below, or the select has no matching option.
  const first = workspace ? `workspace:${workspace.id}` : `org:${orgId}`
  const [place, setPlace] = useState(first)
  // The file type whose default waits for the admin's confirmation, or undefined if nothing is
  // being asked.
  const [asked, setAsked] = useState<LibraryEditorType>()
  // Must stay below the hooks above, since they have to run on every render, including those
  // before the library has loaded.
  if (!library) return null
  // Splits at the first colon, so an id may contain colons itself. 'workspace:w1' has its colon at
  // 9, which gives type 'workspace' and id 'w1'.
  const at = place.indexOf(':')
  const scope = { type: place.slice(0, at), id: place.slice(at + 1) } as LibraryScope
  const whole = scope.type === 'org'
  // Finds the saved settings of a place. Without an id, the first row of that type matches, which
  // is enough for the organisation. The result is undefined if nothing was saved for the place.
  const rowOf = (type: LibraryScope['type'], id?: string) =>
    library.settings.find((row) => row.scope.type === type && (id === undefined || row.scope.id === id))
  const row = rowOf(scope.type, scope.id)
  // Sends only the part that changed, together with the place selected now. The patch type leaves
  // out scope, so callers can't aim a change at another place.
  const save = (patch: Omit<LibrarySettingInput, 'scope'>) =>
    run(() => libraries.updateSettings(orgId, libraryKey, { scope, ...patch }))
  const turnOn = (type: LibraryEditorType) => save({ defaults: { [type]: true } })
  if (asked)
    return (
      <ConfirmDialog
        title={t('Publish {name} to the organization?', { name: library.name })}
        body={t(
          'It’s published to one team. On by default, everyone in the organization can open and use it.',
        )}
        confirm={t('Publish and turn on')}
        onConfirm={() => turnOn(asked)}
        onClose={() => setAsked(undefined)}
      />
    )
  // Only turning on a team library needs the confirmation; turning off is saved at once. Off is
  // sent as null, not false, so the organisation's setting is cleared.
  const toggle = (type: LibraryEditorType, on: boolean) => {
    if (on && library.scope === 'team') setAsked(type)
    else void (on ? turnOn(type) : save({ defaults: { [type]: null } }))
  }
  const manages = library.canManage
  // Offers just the places that canManage lists, with the organisation first.
  const places = [
    ...(manages.org ? [{ value: `org:${orgId}`, label: names.orgName }] : []),
    ...manages.workspaceIds.map((id) => ({ value: `workspace:${id}`, label: names.wsName(id) })),
  ]
  const { components, styles, variables } = library.counts
  return (
    <InfoDialog title={library.name} size="large" onClose={onClose}>
      <p className="admin-note">
        {t('{components} components · {styles} styles · {variables} variables', {
          components: formatCount(components),
          styles: formatCount(styles),
          variables: formatCount(variables),
        })}
      </p>
      <Field title={t('Settings for')}>
        <Select
          label={t('Settings for')}
          variant="outlined"
          value={place}
          options={places}
          onChange={setPlace}
        />
      </Field>
      {scope.type !== 'team' && (
        <Line label={t('Approved')}>
          <Switch
            label={t('Approved')}
            checked={row?.approved ?? false}
            onChange={(approved) => save({ approved })}
          />
        </Line>
      )}
      <h4>{t('On by default in new files')}</h4>
      {LIBRARY_EDITOR_TYPES.map((type) => {
        const label = t(FILE_TYPE_LABEL[type])
        // Has three states: true is on, false is off, and null means the place has no setting of
        // its own. A missing row also counts as null.
        const value = row?.defaults[type] ?? null
        // What a workspace gets if it inherits, shown in the label of that option. An organisation
        // row with true is enough; otherwise the library's defaultIn list decides.
        const above = rowOf('org')?.defaults[type] || library.defaultIn.org.includes(type)
        return (
          <Line key={type} label={label}>
            {whole ? (
              <Switch label={label} checked={value === true} onChange={(on) => toggle(type, on)} />
            ) : (
              <Select
                label={label}
                variant="outlined"
                width={200}
                value={value === null ? 'inherit' : value ? 'on' : 'off'}
                options={[
                  {
                    value: 'inherit',
                    label: above ? t('Organization setting (On)') : t('Organization setting (Off)'),
                  },
                  { value: 'on', label: t('On') },
                  { value: 'off', label: t('Off') },
                ]}
                onChange={(next) => save({ defaults: { [type]: next === 'inherit' ? null : next === 'on' } })}
              />
            )}
          </Line>
        )
      })}
      {!whole && <DefaultModeSettings library={library} modes={row?.defaultModes ?? []} onSave={save} />}
    </InfoDialog>
  )
}

const Line = ({ label, children }: { label: string; children: React.ReactNode }) => (
  <div className="admin-line">
    <span>{label}</span>
    {children}
  </div>
)

interface ModesProps {
  library: LibraryInfo
  /**
   * The modes saved for the selected place. A collection without an entry here shows its own
   * default.
   */
  modes: readonly { collectionKey: string; modeId: string }[]
  onSave: (patch: Omit<LibrarySettingInput, 'scope'>) => void
}

/**
 * Lets the admin choose which mode of each variable collection new files use. Leaves out collections with a single
 * mode.
 */
function DefaultModeSettings({ library, modes, onSave }: ModesProps) {
  // The select can't hold null, so 'default' stands for it and is turned back into null on saving.
  // Choosing mode m2 for collection c1 sends [{ collectionKey: 'c1', modeId: 'm2' }], without the
  // other collections.
  const collections = library.collections.filter((collection) => collection.modes.length > 1)
  // Returns before the heading, so no empty section appears.
  if (collections.length === 0) return null
  return (
    <>
      <h4>{t('Default modes')}</h4>
      {collections.map(({ collectionKey, name, modes: own }) => (
        <Line key={collectionKey} label={name}>
          <Select
            label={t('Default mode for {name}', { name })}
            variant="outlined"
            width={200}
            value={modes.find((mode) => mode.collectionKey === collectionKey)?.modeId ?? 'default'}
            options={[
              { value: 'default', label: t('{mode} (collection default)', { mode: own[0]?.name ?? '' }) },
              ...own.map((mode) => ({ value: mode.id, label: mode.name })),
            ]}
            onChange={(id) =>
              onSave({ defaultModes: [{ collectionKey, modeId: id === 'default' ? null : id }] })
            }
          />
        </Line>
      ))}
    </>
  )
}
