/*
 * Renders toolbars: a live one, an editor toolbar with state, two more fixed to a mode, and a
 * secondary bar built from single buttons. Tool and mode are held here and passed down, with the
 * setters handed back as callbacks.
 */
import { useState } from 'react'
import type { EditorModeId } from '../../../shared/design/tool-groups.ts'
import type { ToolId } from '../../../shared/design/tools.ts'
import {
  EditorToolbar,
  HelpButton,
  ToolButton,
  Toolbar,
  ToolbarDivider,
  ToolTextButton,
  useT,
} from '../../design/index.ts'
import { SampleRow } from '../SampleRow.tsx'
import { LiveToolbar } from './InteractiveSamples.tsx'

export function ToolbarSamples() {
  const t = useT()
  // Only the "editor" row displays this tool and mode. The draw and dev rows call the same setters
  // but have fixed values, so a choice made there shows in the "editor" row and not in their own.
  const [tool, setTool] = useState<ToolId>('frame')
  const [mode, setMode] = useState<EditorModeId>('design')
  // Of the two fixed modes, "dev" is in the modes list passed to the bar and "draw" is not, so the
  // rows give the toolbar both cases.
  return (
    <>
      <SampleRow title="live">
        <LiveToolbar />
      </SampleRow>
      <SampleRow title="editor">
        <EditorToolbar
          tool={tool}
          onTool={setTool}
          mode={mode}
          onMode={setMode}
          disabledTools={['slice', 'comment']}
          disabledModes={['social']}
        />
      </SampleRow>
      {(['draw', 'dev'] as const).map((other) => (
        <SampleRow key={other} title={other}>
          <EditorToolbar
            tool="move"
            onTool={setTool}
            mode={other}
            onMode={setMode}
            modes={['design', 'dev']}
          />
        </SampleRow>
      ))}
      <SampleRow title="secondary">
        <Toolbar secondary label={t('Vector tools')}>
          <ToolButton icon="24.move" label={t('Move')} active />
          <ToolButton icon="24.pen" label={t('Pen')} disabled />
          <ToolbarDivider />
          <ToolTextButton icon="24.simplify.less" label={t('Simplify')} shortcut="S" />
          <ToolTextButton icon="24.corner" label={t('Offset')} active />
          <ToolTextButton icon="24.shape-builder" label={t('More')} chevron />
        </Toolbar>
        <HelpButton onClick={() => {}} />
        <HelpButton onClick={() => {}} inline />
      </SampleRow>
    </>
  )
}
