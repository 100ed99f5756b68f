/*
 * Connects the engine's path tool to the interface: a hook turns the engine's PATH_TOOL events
 * into React state, and a toolbar draws the controls for that state. The toolbar keeps no values
 * of its own. It shows the `tool` it's given, and each control sends its change to the engine with
 * the 'set' operation. Applying or cancelling goes through one function, whether it starts from a
 * button or from a key.
 */
import { useEffect, useState } from 'react'
import type { Engine, EngineEvent } from '../../../../../engine/index.ts'
import {
  Button,
  Icon,
  IconButton,
  NumericInput,
  SegmentedControl,
  Slider,
  Toolbar,
  ToolbarDivider,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'

/** State and settings of the path tool, which simplifies or offsets a vector path on the canvas. */
export interface PathToolState {
  kind: string
  threshold: number
  offset: number
  minOffset: number
  maxOffset: number
  join: 'MITER' | 'ROUND'
}

/**
 * An event without `active` gives null, which stands for no running path tool. The spread makes a
 * new object for each event, so React sees a changed state even if the fields are the same. The
 * cast means that the compiler doesn't check that the event carries the fields of `PathToolState`.
 */
const parsePathToolEvent = (raw: Partial<EngineEvent<'PATH_TOOL'>> | null): PathToolState | null =>
  raw?.active ? ({ ...raw } as unknown as PathToolState) : null

export function usePathTool(engine: Engine): PathToolState | null {
  // Asks the engine for its state once on mount, because a tool that was started earlier has
  // already sent its event. A destroyed engine isn't called.
  const [tool, setTool] = useState(() =>
    engine.destroyed
      ? null
      : parsePathToolEvent(engine.pathTool({ op: 'state' }) as Partial<EngineEvent<'PATH_TOOL'>>),
  )
  // The effect returns the result of `engine.on`, so React calls it as the cleanup on unmount or
  // when the engine changes.
  useEffect(() => engine.on('PATH_TOOL', (event) => setTool(parsePathToolEvent(event))), [engine])
  return tool
}

export function PathToolbar({ tool }: { tool: PathToolState }) {
  const t = useT()
  const ed = useEditor()
  // Sends only the settings that changed, so the others aren't part of the call. `void` drops the
  // result, as the change handlers don't use it.
  const changeSettings = (values: Partial<PathToolState>) => void ed.engine.pathTool({ op: 'set', ...values })
  // Both ways of ending the tool return the focus to the canvas, as the toolbar's controls may
  // have held it.
  const endTool = (op: 'apply' | 'cancel') => {
    ed.engine.pathTool({ op })
    ed.focusCanvas()
  }
  const simplify = tool.kind === 'SIMPLIFY'
  return (
    <Toolbar
      secondary
      label={simplify ? t('Simplify vector') : t('Offset vector')}
      onKeyDownCapture={(event) => {
        // This runs in the capture phase, so it sees the key before the focused control does.
        // Other keys go on to the control.
        if (event.key !== 'Enter' && event.key !== 'Escape') return
        // Keeps the browser from turning Enter into a click on a focused button. Enter therefore
        // applies the path even while the Cancel button has the focus.
        event.preventDefault()
        // Take the focus from the number field first, which applies the number that was typed into it.
        if (event.key === 'Enter' && document.activeElement instanceof HTMLInputElement)
          document.activeElement.blur()
        endTool(event.key === 'Enter' ? 'apply' : 'cancel')
      }}
      // Keys typed here must not run the editor's shortcuts, which select tools.
      onKeyDown={(event) => event.nativeEvent.stopPropagation()}
      onKeyUp={(event) => event.nativeEvent.stopPropagation()}
    >
      {simplify ? (
        <>
          <Icon name="24.simplify.less" label={t('Simpler')} />
          <Slider
            label={t('Simplify')}
            className="editor-path-slider"
            value={tool.threshold}
            min={-2}
            max={3}
            step={0.01}
            onChange={(threshold) => changeSettings({ threshold })}
          />
          <Icon name="24.simplify.more" label={t('More detailed')} />
        </>
      ) : (
        <>
          <Slider
            label={t('Offset')}
            className="editor-path-slider"
            value={tool.offset}
            min={tool.minOffset}
            max={tool.maxOffset}
            onChange={(offset) => changeSettings({ offset })}
          />
          <NumericInput
            label={t('Offset')}
            className="editor-path-field"
            value={tool.offset}
            min={tool.minOffset}
            max={tool.maxOffset}
            precision={0}
            bigStep={5}
            onChange={(offset) => changeSettings({ offset })}
          />
          <ToolbarDivider />
          <SegmentedControl
            label={t('Join')}
            tone="toolbar"
            value={tool.join}
            options={[
              { value: 'MITER', icon: '24.join.miter', tooltip: t('Square') },
              { value: 'ROUND', icon: '24.join.round', tooltip: t('Round') },
            ]}
            onChange={(join) => changeSettings({ join })}
          />
        </>
      )}
      <ToolbarDivider />
      <Button variant="secondary" onClick={() => endTool('cancel')}>
        {t('Cancel')}
      </Button>
      <IconButton icon="24.check" label={t('Apply')} onClick={() => endTool('apply')} />
    </Toolbar>
  )
}
