/*
 * Renders the settings of two prototype actions: one sets a variable to a value, the other
 * switches a variable collection to a mode. Both components hold no state of their own. They read
 * the choices from the engine, find the current target by the id stored in `action`, and show the
 * second row only once that target is found. Each edit goes out through `onChange` as a complete
 * new action, and the rows show it when it comes back in as a prop.
 */
import { useMemo } from 'react'
import { parseExpression } from '../../../../../shared/design/expression.ts'
import { timing } from '../../../../../shared/design/tokens.ts'
import type {
  EnginePrototypeAction,
  EngineVariableAnyValue,
  VariableDataType,
  VariableResolvedDataType,
} from '../../../../../shared/schema/index.ts'
import {
  Button,
  NumericInput,
  SegmentedControl,
  Select,
  showToast,
  TextInput,
  useT,
} from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { ColorField } from '../../../panel/ColorField.tsx'
import { FormRow as Row } from '../../../panel/Form.tsx'
import type { WriteValue } from './TriggerSettings.tsx'

interface Props {
  action: EnginePrototypeAction
  /**
   * Takes the whole action rather than a patch, so each caller spreads `action` first. Without
   * that, the fields it doesn't edit would be lost.
   */
  onChange: WriteValue<EnginePrototypeAction>
}

/**
 * Both the first value of a colour variable and the base for incomplete stored colours: a stored
 * `{ r: 1 }` is shown as r 1, g 0, b 0, a 1.
 */
const BLACK = { r: 0, g: 0, b: 0, a: 1 }
const NO_CHOICE = ''

/**
 * A type added here also needs an entry in `DEFAULT_VALUES` and a field in the value row.
 * Otherwise it's treated as text.
 */
const SETTABLE_TYPES = new Set(['BOOLEAN', 'FLOAT', 'STRING', 'COLOR'])

/**
 * STRING is left out on purpose. `data` takes a missing entry to mean text, and the variable
 * picker then falls back to an empty `textValue`.
 */
const DEFAULT_VALUES: Readonly<Partial<Record<string, EngineVariableAnyValue>>> = {
  BOOLEAN: { boolValue: true },
  FLOAT: { floatValue: 0 },
  COLOR: { colorValue: BLACK },
}

/**
 * Lets the user pick a variable and the value that the action gives it. The variable's type
 * decides which field edits the value, and `data` writes that type next to the value so that the
 * two always agree.
 */
export function SetVariableSettings({ action, onChange }: Props) {
  const t = useT()
  const ed = useEditor()
  // leave out variables for durations and easings, because actions can't set them
  const variables = useMemo(
    () =>
      ed.engine.destroyed
        ? []
        : ed.engine.variables().filter(({ resolvedType }) => SETTABLE_TYPES.has(String(resolvedType))),
    [ed],
  )
  const id = action.targetVariable?.id?.guid
  // Undefined if the action has no target yet, or if its variable is gone or has a type that can't
  // be set. The picker then shows its placeholder and the value row is hidden.
  const chosen = variables.find((each) => each.id === id)
  const stored = action.targetVariableData
  // An action without stored data still gives each field something to show: 0, an empty text, or
  // False, because a missing `boolValue` counts as false.
  const { boolValue, floatValue = 0, textValue = '', colorValue } = stored?.value ?? {}
  const type = chosen && String(chosen.resolvedType)
  // If the value is an expression or refers to another variable, only show it. A field for a plain value would
  // overwrite it without the user noticing.
  const computed = stored?.dataType === 'ALIAS' || stored?.dataType === 'EXPRESSION'
  // Builds the value together with its two type fields. `kind` defaults to the type of the current
  // variable. 'FLOAT' has a default value, so both fields become 'FLOAT'; 'STRING' and undefined
  // have none, so both become 'STRING'.
  const data = (value: EngineVariableAnyValue, kind = type) => ({
    targetVariableData: {
      value,
      dataType: (kind && DEFAULT_VALUES[kind] ? kind : 'STRING') as VariableDataType,
      resolvedDataType: (kind && DEFAULT_VALUES[kind] ? kind : 'STRING') as VariableResolvedDataType,
    },
  })
  // For edits that keep the variable. `info` comes from the field and is handed on unchanged.
  const set = (value: EngineVariableAnyValue, info?: Parameters<Props['onChange']>[2]) =>
    onChange({ ...action, ...data(value) }, 'Set variable', info)
  return (
    <>
      <Row label={t('Variable')}>
        <Select
          label={t('Variable')}
          value={chosen?.id ?? NO_CHOICE}
          options={[
            { value: NO_CHOICE, label: t('Choose variable') },
            ...(variables.length > 0 ? (['-'] as const) : []),
            ...variables.map((each) => ({
              value: each.id,
              label: each.name,
              hint: t(String(each.resolvedType).toLowerCase()),
            })),
          ]}
          onChange={(next) => {
            const variable = variables.find((each) => each.id === next)
            // The placeholder matches no variable, so picking it leaves the action as it is.
            if (!variable) return
            // `type` still belongs to the previous variable at this point, so the new kind must be
            // passed to `data` explicitly.
            const kind = String(variable.resolvedType)
            // Target and value change in one step. The old value may not fit the new variable, so
            // it's replaced by a default: going from a text to a number variable stores 0. This
            // also replaces an expression, after which the plain field appears.
            onChange(
              {
                ...action,
                targetVariable: { id: { guid: variable.id } },
                ...data(DEFAULT_VALUES[kind] ?? { textValue: '' }, kind),
              },
              'Set variable',
            )
          }}
        />
      </Row>
      {variables.length === 0 && (
        <Row>
          <Button fullWidth onClick={() => ed.ui.set({ variablesOpen: true })}>
            {t('Create variable')}
          </Button>
        </Row>
      )}
      {chosen && (
        <Row label={t('Value')}>
          {computed ? (
            <span className="form-value">{t('Expression')}</span>
          ) : type === 'BOOLEAN' ? (
            <SegmentedControl
              fullWidth
              label={t('Value')}
              value={boolValue ? 'true' : 'false'}
              options={[
                { value: 'true', label: t('True') },
                { value: 'false', label: t('False') },
              ]}
              onChange={(next) => set({ boolValue: next === 'true' })}
            />
          ) : type === 'FLOAT' ? (
            <NumericInput
              label={t('Value')}
              value={floatValue}
              onText={(text) => {
                // Comparing with null matters, because a result of 0 is a valid number. Blank text
                // isn't reported as an error either.
                if (!text.trim() || parseExpression(text) !== null) return false
                const message = t('“{text}” isn’t a number', { text: text.trim() })
                showToast({ kind: 'error', message, duration: timing.toastLong })
                return true
              }}
              onChange={(next, info) => set({ floatValue: next }, info)}
              onCancel={() => ed.cancelEdit()}
            />
          ) : type === 'COLOR' ? (
            <ColorField
              label={t('Value')}
              color={{ ...BLACK, ...colorValue }}
              onChange={(next, info) => set({ colorValue: next }, info)}
              onCancel={() => ed.cancelEdit()}
            />
          ) : (
            <TextInput
              label={t('Value')}
              value={textValue}
              onCommit={(text) => {
                // Committing an unchanged text would otherwise write an edit that changes nothing.
                if (text !== textValue) set({ textValue: text })
              }}
            />
          )}
        </Row>
      )}
    </>
  )
}

/**
 * Lets the user pick a collection and then one of its modes. The mode row depends on the
 * collection found, since its options are that collection's modes.
 */
export function SetVariableModeSettings({ action, onChange }: Props) {
  const t = useT()
  const ed = useEditor()
  const collections = useMemo(() => (ed.engine.destroyed ? [] : ed.engine.variableCollections()), [ed])
  const chosen = collections.find(({ id }) => id === action.targetVariableSetID?.guid)
  return (
    <>
      <Row label={t('Collection')}>
        <Select
          label={t('Collection')}
          value={chosen?.id ?? NO_CHOICE}
          options={[
            { value: NO_CHOICE, label: t('Choose collection') },
            ...(collections.length > 0 ? (['-'] as const) : []),
            ...collections.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onChange={(next) => {
            const collection = collections.find(({ id }) => id === next)
            if (!collection) return
            // Prefers the collection's default mode and falls back to the first one. With modes A
            // and B and B as the default, this is B; without a default it's A.
            const mode = (collection.defaultModeId as string | undefined) ?? collection.modes[0]?.modeId
            // Collection and mode are written in one change, because the stored mode belongs to
            // the previous collection.
            onChange(
              {
                ...action,
                targetVariableSetID: { guid: collection.id },
                ...(mode && { targetVariableModeID: mode }),
              },
              'Set variable mode',
            )
          }}
        />
      </Row>
      {chosen && (
        <Row label={t('Mode')}>
          <Select
            label={t('Mode')}
            value={action.targetVariableModeID ?? null}
            options={chosen.modes.map(({ modeId, name }) => ({ value: modeId, label: name }))}
            onChange={(mode) => onChange({ ...action, targetVariableModeID: mode }, 'Set variable mode')}
          />
        </Row>
      )}
    </>
  )
}
