/*
 * Shows either a button that makes the frame a starting point or, once it is one, the fields to
 * edit, move, link or remove it. The whole flow is one `prototypeStartingPoint` object on its
 * first frame, so edits replace that object and a move hands it to another frame. Nothing about
 * the flow is kept in local state except whether the description field is open.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { nextFlowName } from '../../../../shared/prototype/interactions.ts'
import { keyBetween, type PrototypeStartingPoint } from '../../../../shared/schema/index.ts'
import { IconButton, PanelSection, Select, TextInput, ToggleIconButton, useT } from '../../../design/index.ts'
import { copyPrototypeLink } from '../../../present/link.ts'
import { useEditor } from '../../controller/hooks.ts'
import { EditorOnlyControls } from '../../panel/EditorOnlyControls.tsx'
import { exitToCanvas } from '../../panel/handlers.ts'
import type { PageFrame } from './destinations.ts'
import { PanelRows } from './PanelRows.tsx'

/**
 * Settings of a flow: its name, its first frame and a description. A flow is a sequence of linked screens in a
 * prototype.
 */
export function FlowSection({ frame, frames }: { frame: NodeRecord; frames: readonly PageFrame[] }) {
  const t = useT()
  const ed = useEditor()
  const flow = frame.prototypeStartingPoint
  // The stored description counts only at the first render. Afterwards the toggle alone decides,
  // so the field stays open when its text is cleared.
  const [described, setDescribed] = useState(!!flow?.description)
  const write = (next: PrototypeStartingPoint | null, label: string) =>
    ed.setProps([frame.guid], { prototypeStartingPoint: next }, label)

  if (!flow) {
    const add = () => {
      // The new flow goes to the end: position keys are compared as strings, and the new key is
      // made to follow the largest one. Without other flows, `last` stays an empty string.
      const flows = frames.flatMap((each) => each.flow ?? [])
      const last = flows.reduce((most, { position = '' }) => (position > most ? position : most), '')
      const name = nextFlowName(flows.map((each) => each.name ?? ''))
      write({ name, position: keyBetween(last, null, 'LOW') }, 'Add starting point')
    }
    return (
      <PanelSection
        title={t('Flow starting point')}
        empty
        actions={
          <EditorOnlyControls>
            <IconButton icon="24.plus.small" label={t('Add starting point')} onClick={add} />
          </EditorOnlyControls>
        }
      />
    )
  }

  const { fileKey } = ed.source
  // The select offers only this frame and frames that have no flow and aren't state groups, so a
  // move can't overwrite another flow.
  const move = (to: string) => {
    if (to === frame.guid) return
    // Both writes belong to one batch, so that undoing can't leave the flow on both frames or on
    // neither. `flow` still holds the object from this render after the first write has cleared
    // it.
    ed.batch('Edit flow starting point', () => {
      ed.engine.setProps([frame.guid], { prototypeStartingPoint: null })
      ed.engine.setProps([to], { prototypeStartingPoint: flow })
    })
    // The old frame has no flow any more, so the selection follows the flow to its new frame.
    ed.engine.setSelection([to])
  }
  return (
    <PanelSection
      title={t('Flow starting point')}
      actions={
        <>
          {fileKey && (
            <IconButton
              icon="24.link"
              label={t('Copy flow link')}
              onClick={() => void copyPrototypeLink(fileKey, frame.guid)}
            />
          )}
          <EditorOnlyControls>
            <IconButton
              icon="24.minus.small"
              label={t('Remove flow starting point')}
              onClick={() => write(null, 'Remove starting point')}
            />
          </EditorOnlyControls>
        </>
      }
    >
      <PanelRows>
        <div className="prototype-flow">
          <TextInput
            label={t('Edit flow title')}
            value={flow.name ?? ''}
            onCommit={(text) => {
              // An empty name is ignored and the old one stays. The other fields are spread in
              // because the write replaces the whole object.
              const name = text.trim()
              if (name && name !== flow.name) write({ ...flow, name }, 'Rename flow')
            }}
            onExit={exitToCanvas(ed)}
          />
          <Select
            label={t('Flow starting point')}
            value={frame.guid}
            options={frames
              .filter((each) => each.guid === frame.guid || !(each.flow || each.isStateGroup))
              .map(({ guid, name }) => ({ value: guid, label: name || t('Frame') }))
              .reverse()}
            onChange={move}
          />
          <ToggleIconButton
            icon="24.text"
            label={t('Edit flow description')}
            pressed={described}
            onPressedChange={setDescribed}
          />
        </div>
        {described && (
          <TextInput
            label={t('Description')}
            placeholder={t('Add description')}
            value={flow.description ?? ''}
            autoFocus={!flow.description}
            onCommit={(description) => {
              // Unlike the name, the description may be emptied. A missing one counts as empty, so
              // leaving the field untouched writes nothing.
              if (description !== (flow.description ?? ''))
                write({ ...flow, description }, 'Edit flow description')
            }}
            onExit={exitToCanvas(ed)}
          />
        )}
      </PanelRows>
    </PanelSection>
  )
}
