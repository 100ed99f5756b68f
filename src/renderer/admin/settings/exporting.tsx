/*
 * Sets who can export files, for the whole organisation and separately for each workspace. Choices
 * are collected in the dialog and nothing is sent until the admin saves. Saving then sends the
 * organisation's setting first and the workspaces one after another, leaving out whatever is
 * unchanged.
 */
import { useState } from 'react'
import { FILE_EXPORTING_LABEL, type FileExporting } from '../../../shared/cloud/governance.ts'
import type { OrgSettings, OrgWorkspace } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { RadioGroup, Select } from '../../design/index.ts'
import { useAdmin } from '../admin-state.ts'
import { FormDialog } from '../dialogs.tsx'
import { toOptions } from '../labels.ts'
import { changeSharingRules } from '../places/workspace.ts'

interface FileExportingDialogProps {
  /** The settings when the dialog was opened. */
  settings: OrgSettings
  workspaces: readonly OrgWorkspace[]
  onClose: () => void
}

/**
 * `org` exists only in this dialog and stands for a workspace without its own setting.
 */
type Choice = FileExporting | 'org'
const exportChoiceOf = ({ sharing }: OrgWorkspace): Choice => sharing?.fileExporting ?? 'org'

export function FileExportSettingsDialog({ settings, workspaces, onClose }: FileExportingDialogProps) {
  const admin = useAdmin()
  const { store, orgId, run } = admin
  // The unsaved choice also appears in the "Organization setting" option of every workspace, so
  // that label follows the radio buttons at once.
  const [value, setValue] = useState(settings.fileExporting)
  // Holds only workspaces whose select was used. The others are read from their stored rules, both
  // when shown and when saved.
  const [own, setOwn] = useState<Record<string, Choice>>({})
  const labels = toOptions(FILE_EXPORTING_LABEL)
  // The requests aren't sent as one transaction. If one throws, those before it stay saved and the
  // remaining workspaces are skipped.
  const save = () =>
    run(async () => {
      if (value !== settings.fileExporting) await store.admin.updateSettings(orgId, { fileExporting: value })
      for (const workspace of workspaces) {
        const choice = own[workspace.id] ?? exportChoiceOf(workspace)
        // Also skips a workspace that was changed and then set back. For example, a stored `all`
        // that was switched to `org` and back to `all` sends nothing.
        if (choice === exportChoiceOf(workspace)) continue
        // Undefined stands for no own setting, the same value that `exportChoiceOf` reads back as
        // `org`.
        const fileExporting = choice === 'org' ? undefined : choice
        await changeSharingRules(admin, workspace, { fileExporting })
      }
    }, t('File exporting saved'))
  return (
    <FormDialog
      title={t('File exporting')}
      size="large"
      confirm={t('Save')}
      onConfirm={save}
      onClose={onClose}
    >
      <RadioGroup
        label={t('File exporting')}
        value={value}
        options={labels.map((option) =>
          option.value === 'all'
            ? { ...option, label: t('{label} (default)', { label: option.label }) }
            : option,
        )}
        onChange={setValue}
      />
      <p className="admin-note">
        {t(
          "Editors can always export. Viewers who can't export can't copy layers, duplicate the file, download assets or save a local copy.",
        )}
      </p>
      {workspaces.length > 0 && (
        <>
          <h4>{t('Custom settings for workspaces')}</h4>
          <p className="admin-note">
            {t("A workspace's setting overrides the organization's for files in its teams.")}
          </p>
          {workspaces.map((workspace) => (
            <div key={workspace.id} className="admin-line">
              <span>{workspace.name}</span>
              <Select<Choice>
                label={t('File exporting for {name}', { name: workspace.name })}
                variant="outlined"
                width={400}
                value={own[workspace.id] ?? exportChoiceOf(workspace)}
                options={[
                  {
                    value: 'org',
                    label: t('Organization setting ({value})', { value: t(FILE_EXPORTING_LABEL[value]) }),
                  },
                  ...labels,
                ]}
                onChange={(choice) => setOwn({ ...own, [workspace.id]: choice })}
              />
            </div>
          ))}
        </>
      )}
    </FormDialog>
  )
}
