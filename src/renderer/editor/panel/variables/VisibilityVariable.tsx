/*
 * Binds the visibility of the given layers to a boolean variable, sets it to a fixed value, or
 * detaches it. The row needs a binding and the button needs none, so for the same layers they
 * don't show together. Both keep the clicked element in their `anchor` state and render the same
 * popover while it is set. Changes are made by layer id, while what is displayed comes from the
 * `nodes` passed in.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  FieldPrefix,
  IconButton,
  type IconName,
  isMixed,
  type Mixed,
  PropertyRow,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { bindVariable, variableValueOnLayer } from '../../variables/binding.ts'
import { readLayers } from '../handlers.ts'
import { idsOf } from '../mixed.ts'
import { commonBoundVariable } from './field-bindings.ts'
import { BoundVariablePill, useLocalAssets } from './pills.tsx'
import { OpenVariablesButton, VariablePicker } from './VariablePicker.tsx'

interface Props {
  nodes: readonly NodeRecord[]
}
const VARIABLE_ICON: IconName = '24.variable.small'
const BOOLEAN_ICON: IconName = '24.variable.boolean'
const visibilityBinding = (nodes: readonly NodeRecord[]) => commonBoundVariable(nodes, ['VISIBLE'])

interface PickerProps extends Props {
  anchor: Element
  /**
   * Null if there is no binding, but also if the bindings are mixed.
   */
  current: string | null
  onClose: () => void
}

/** Popover for showing or hiding layers, or for binding their visibility to a variable. */
function VisibilityPicker({ nodes, anchor, current, onClose }: PickerProps) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  const set = (visible: boolean) =>
    ed.batch(visible ? 'Show' : 'Hide', () => {
      // The layers are read again here, so the check doesn't depend on the `nodes` of the last
      // render. Any binding, even a mixed one, is cleared before the fixed value is set, within
      // the same batch.
      if (visibilityBinding(readLayers(ed, refs)) !== null) bindVariable(ed, refs, 'VISIBLE', null)
      ed.engine.setProps(refs, { visible })
    })
  // A layer counts as visible unless `visible` is exactly false, so a missing value means shown.
  // With one shown and one hidden layer, neither True nor False is checked. The same goes for
  // layers with a current variable, since the variable is then the choice.
  const all = (visible: boolean) =>
    current === null && nodes.every((node) => (node.visible !== false) === visible)
  return (
    <VariablePicker
      anchor={anchor}
      types={['BOOLEAN']}
      literals={[
        { id: 'true', label: t('True'), checked: all(true), run: () => set(true) },
        { id: 'false', label: t('False'), checked: all(false), run: () => set(false) },
      ]}
      current={current}
      consumer={nodes[0]?.guid}
      onPick={({ id }) => bindVariable(ed, refs, 'VISIBLE', id)}
      onClose={onClose}
      footer={<OpenVariablesButton onDone={onClose} />}
    />
  )
}

/** Row with the variable that the layers' visibility is bound to. Empty if there is none. */
export function VisibilityVariableRow({ nodes }: Props) {
  const t = useT()
  const ed = useEditor()
  const [anchor, setAnchor] = useState<Element | null>(null)
  // There are three cases: null hides the row, a mixed result gives the "Mixed" button, and an id
  // gives the variable's pill, whose value is taken from the first layer.
  const bound: string | Mixed | null = visibilityBinding(nodes)
  if (bound === null) return null
  // Unbinds all the given layers, so it also works when their bindings are mixed.
  const detach = () => bindVariable(ed, idsOf(nodes), 'VISIBLE', null)
  const current = isMixed(bound) ? null : bound
  return (
    <PropertyRow span={2}>
      <span
        className="design-fill"
        data-bind-field="VISIBLE"
        data-visibility-variable={current === null ? 'mixed' : ''}
      >
        {current ? (
          <BoundVariablePill
            id={current}
            label="Visibility"
            prefix={BOOLEAN_ICON}
            value={String(variableValueOnLayer(ed, current, nodes[0]?.guid) === true)}
            onOpen={setAnchor}
            onDetach={detach}
          />
        ) : (
          <span className="bound-pill">
            <FieldPrefix prefix={BOOLEAN_ICON} />
            <button
              type="button"
              className="bound-pill-name"
              aria-label={`${t('Visibility')}: ${t('Mixed')}`}
              onClick={(event) => setAnchor(event.currentTarget)}
            >
              {t('Mixed')}
            </button>
            <IconButton icon="24.detach.small" label={t('Detach variable')} onClick={detach} />
          </span>
        )}
        {anchor && (
          <VisibilityPicker nodes={nodes} anchor={anchor} current={current} onClose={() => setAnchor(null)} />
        )}
      </span>
    </PropertyRow>
  )
}

/**
 * Button for binding the layers' visibility to a variable. It is only shown if the file has a boolean variable and the
 * visibility isn't bound yet.
 */
export function VisibilityVariableButton({ nodes }: Props) {
  const t = useT()
  const [anchor, setAnchor] = useState<Element | null>(null)
  const some = useLocalAssets().variables.some(({ type }) => type === 'BOOLEAN')
  // A mixed binding isn't null either, so it hides this button and leaves the layers to the row.
  // That is why the picker below can be given null as its current variable.
  if (nodes.length === 0 || !some || visibilityBinding(nodes) !== null) return null
  return (
    <>
      <IconButton
        icon={VARIABLE_ICON}
        tone="secondary"
        label={t('Apply variable')}
        data-apply-variable="VISIBLE"
        aria-expanded={anchor !== null}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      />
      {anchor && (
        <VisibilityPicker nodes={nodes} anchor={anchor} current={null} onClose={() => setAnchor(null)} />
      )}
    </>
  )
}
