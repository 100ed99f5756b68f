import type { ReactNode } from 'react'
import { Button, Icon, IconButton, MenuButton, useT } from '../../../design/index.ts'
import { COMMAND_BY_ID, runEditorCommand, shortcutOf } from '../../commands/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { build } from '../../menus/index.ts'
import { HEADER } from '../../places.ts'
import { part, usePlaces } from '../../shell/Frame.tsx'
import './header.css'
import { SaveStatusIcon } from './SaveStatusIcon.tsx'

interface RightHeaderProps {
  /** Lays its parts out in the box around it. */
  compact?: boolean
  /** Stands before the gap: the zoom menu, where no tabs hold it. */
  zoom?: ReactNode
}

const People = () => usePlaces(HEADER).map(([name, Part]) => part(name, Part))

/** The top of every right panel. Presenting and sharing show once a feature brings their commands. */
export function RightHeader({ compact = false, zoom }: RightHeaderProps) {
  const t = useT()
  const ed = useEditor()
  const present = COMMAND_BY_ID.get('view.present')
  return (
    <div className="editor-right-header" data-compact={compact ? '' : undefined}>
      {zoom}
      <People />
      <span className="editor-header-gap" />
      <SaveStatusIcon />
      {present && (
        <span className="editor-present">
          <IconButton
            size="large"
            icon="24.play"
            label={t('Present')}
            shortcut={shortcutOf(present)}
            onClick={() => runEditorCommand(ed, 'view.present')}
          />
          <MenuButton
            label={t('Present options')}
            align="end"
            entries={() => build(ed, ['view.present', 'view.present-here', '-', 'view.preview'], 'present.')}
            onSelect={(id) => runEditorCommand(ed, id)}
          >
            <Icon name="16.chevron.down" />
          </MenuButton>
        </span>
      )}
      {COMMAND_BY_ID.has('file.share-preview') && (
        <Button variant="primary" size="large" onClick={() => runEditorCommand(ed, 'file.share-preview')}>
          {t('Share')}
        </Button>
      )}
    </div>
  )
}
