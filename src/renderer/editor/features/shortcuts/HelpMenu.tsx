import { Icon, MenuButton, useT } from '../../../design/index.ts'
import { runEditorCommand } from '../../commands/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { buildMenu } from '../../menus/index.ts'
import './shortcuts.css'

const HELP = ['help.shortcuts', 'tool.actions', '-', 'prefs.accessibility']

/**
 * A help button in the corner of the canvas. Its menu opens the keyboard shortcuts, the Actions panel and the
 * accessibility settings.
 */
export function HelpMenu() {
  const t = useT()
  const ed = useEditor()
  return (
    <div className="editor-help">
      <MenuButton
        className="ds-help"
        label={t('Help and resources')}
        tooltip
        placement="top"
        align="end"
        gap={8}
        entries={() => buildMenu(ed, HELP, 'help.')}
        onSelect={(id) => runEditorCommand(ed, id)}
      >
        <Icon name="24.help" />
      </MenuButton>
    </div>
  )
}
