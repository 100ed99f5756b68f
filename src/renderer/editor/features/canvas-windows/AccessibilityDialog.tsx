/*
 * Shows the accessibility switches, which get their state from two places. Link underlining and
 * contrast come from the theme and are changed with its setters, while the other rows read and
 * write editor preferences by key. Both kinds end in the same row component, which keeps no on/off
 * state itself. The rows for the Actions menu and for spotlight appear only if the matching
 * command or slot is registered.
 */
import { useId } from 'react'
import {
  Dialog,
  IS_MAC,
  Switch,
  setHighContrast,
  setUnderlineLinks,
  useT,
  useTheme,
} from '../../../design/index.ts'
import { COMMANDS_BY_ID } from '../../commands/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { type PreferenceKey, preferenceValue, setPreference } from '../../controller/preferences.ts'
import { componentForSlot } from '../../registry.ts'
import './canvas-windows.css'

/**
 * `checked` and `onChange` belong together: the row shows the value it is given, so `onChange` has
 * to update the source of that value.
 */
interface RowProps {
  /**
   * Ends up in the `data-id` attribute, not in the element's `id`.
   */
  id: string
  label: string
  description?: string
  checked: boolean
  onChange: (on: boolean) => void
}

export function SwitchRow({ id, label, description, checked, onChange }: RowProps) {
  // Links the switch to its description for assistive technology. The id is unique for each row,
  // and without a description the switch gets no reference, because the element it would point to
  // isn't rendered.
  const about = useId()
  return (
    <div className="setting-row" data-id={id}>
      <div>
        <div className="setting-label">{label}</div>
        {description && (
          <div id={about} className="setting-about">
            {description}
          </div>
        )}
      </div>
      <Switch
        size="large"
        label={label}
        describedBy={description && about}
        checked={checked}
        onChange={onChange}
      />
    </div>
  )
}

export function AccessibilityDialog() {
  const t = useT()
  const ed = useEditor()
  // These two values aren't editor preferences, so their rows use `SwitchRow` directly.
  const { underlineLinks, contrast } = useTheme()
  // Clearing the flag unmounts the dialog. The focus then goes to the canvas, so that the keyboard
  // works there again.
  const close = () => {
    ed.ui.set({ accessibilityDialog: false })
    ed.focusCanvas()
  }
  return (
    <Dialog open title={t('Accessibility settings')} size="medium" onClose={close}>
      <div>
        <PreferenceRow
          id="screen-reader"
          of="screenReader"
          label={t('Screen reader')}
          description={t('Adapt content to screen readers')}
        />
        <SwitchRow
          id="underline-links"
          label={t('Underline links')}
          checked={underlineLinks}
          onChange={setUnderlineLinks}
        />
        {COMMANDS_BY_ID.has('tool.actions') && (
          <PreferenceRow
            id="actions-tab-focus"
            of="actionsTabFocus"
            label={t('Actions menu focus')}
            description={t('Simplify focus navigation in the Actions menu')}
          />
        )}
        <SwitchRow
          id="enhanced-contrast"
          label={t('Enhanced contrast')}
          description={t(
            'When enabled, contrast between text and controls and their backgrounds will be increased',
          )}
          checked={contrast}
          onChange={setHighContrast}
        />
        <PreferenceRow
          id="text-input-shortcuts"
          of="textInputShortcutBlocking"
          label={t('Shortcuts in text fields')}
          description={t('Ignore Mirelo-specific shortcuts in text fields')}
        />
        <PreferenceRow
          id="rotation-shortcuts"
          of="rotateWithArrows"
          label={t('Rotation shortcuts')}
          description={t(IS_MAC ? 'Use ⌘⌥↑/↓ to rotate layers' : 'Use Ctrl+Alt+↑/↓ to rotate layers')}
        />
        {componentForSlot('view.multiplayer') && (
          <PreferenceRow
            id="spotlight-auto-follow"
            of="spotlightAutoFollow"
            label={t('Follow spotlight automatically')}
            description={t('Automatically follow a collaborator when they turn on spotlight in a file')}
          />
        )}
      </div>
    </Dialog>
  )
}

/**
 * Connects a row to the preference `of`. The type leaves out `checked` and `onChange`, so a caller
 * can't pass values that compete with the stored preference. `of` is taken out of the props before
 * the rest is passed on to the row.
 */
function PreferenceRow({ of, ...row }: Omit<RowProps, 'checked' | 'onChange'> & { of: PreferenceKey }) {
  const ed = useEditor()
  const checked = useUi((ui) => preferenceValue(ui, of))
  return <SwitchRow {...row} checked={checked} onChange={(on) => setPreference(ed, of, on)} />
}
