/*
 * Shows a team's settings: its description, which can be edited in place, and links to its shared
 * libraries and fonts. The links only call back to the parent, and the section around them
 * disappears if neither is enabled. Whether the description can be changed depends solely on
 * whether a save callback is passed.
 */
import { useState } from 'react'
import type { OrgTeam } from '../../../../shared/cloud/orgs/records.ts'
import { Button, Dialog, TextArea, useT } from '../../../design/index.ts'

const MAX_DESCRIPTION_LENGTH = 1000

interface TeamSettingsProps {
  team: OrgTeam
  /** Whether the dialog has a link to the team's libraries. */
  libraries: boolean
  /** Whether the dialog has a link to the team's fonts. */
  fonts: boolean
  onLibraries: () => void
  onFonts: () => void
  onClose: () => void
  /**
   * Saves the team's description. Missing if the user may not change it. If it throws an error, the text stays in its
   * field.
   */
  onDescription?: (text: string) => Promise<unknown>
}

export function TeamSettingsDialog(props: TeamSettingsProps) {
  const { team, libraries, fonts, onLibraries, onFonts, onClose, onDescription } = props
  const t = useT()
  return (
    <Dialog open size="medium" title={t('{name} settings', { name: team.name })} onClose={onClose}>
      <div className="org-settings">
        <section>
          <h3>{t('About')}</h3>
          <EditableDescription description={team.description} onSave={onDescription} />
        </section>
        {(libraries || fonts) && (
          <section>
            <h3>{t('Shared')}</h3>
            {libraries && (
              <Button variant="link" onClick={onLibraries}>
                {t('View team’s libraries')}
              </Button>
            )}
            {fonts && (
              <Button variant="link" onClick={onFonts}>
                {t('View team’s fonts')}
              </Button>
            )}
          </section>
        )}
      </div>
    </Dialog>
  )
}

interface AboutProps {
  description: string
  onSave?: (text: string) => Promise<unknown>
}

function EditableDescription({ description, onSave }: AboutProps) {
  const t = useT()
  // The draft, or null when not editing. An empty string is a valid draft: that is how editing
  // starts for a team without a description, so test for null and not for falsiness.
  const [text, setText] = useState<string | null>(null)
  const [isBusy, setBusy] = useState(false)
  // Also covers a missing `onSave` during editing, so the field can't stay open without a way to
  // save.
  if (text === null || !onSave)
    return (
      <>
        {(description || !onSave) && (
          <p className={description ? 'org-about' : 'org-note'}>{description || t('No description')}</p>
        )}
        {onSave && (
          <Button variant="link" onClick={() => setText(description)}>
            {description ? t('Change about') : t('Add a description')}
          </Button>
        )}
      </>
    )
  const save = async () => {
    setBusy(true)
    try {
      // A draft of only spaces is saved as an empty description.
      await onSave(text.trim())
      // Skipped when saving fails, which keeps the field and its text. After success the
      // `description` prop is shown again, so the new text appears once the parent passes it in.
      setText(null)
    } catch {
      // `onSave` has already shown the error
    } finally {
      setBusy(false)
    }
  }
  return (
    <>
      <TextArea
        autoFocus
        label={t('Description')}
        placeholder={t('Description')}
        value={text}
        maxLength={MAX_DESCRIPTION_LENGTH}
        maxRows={6}
        onChange={setText}
      />
      <div className="org-about-buttons">
        <Button disabled={isBusy} onClick={() => setText(null)}>
          {t('Cancel')}
        </Button>
        <Button variant="primary" disabled={isBusy} onClick={() => void save()}>
          {t('Save')}
        </Button>
      </div>
    </>
  )
}
