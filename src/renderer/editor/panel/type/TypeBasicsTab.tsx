/*
 * Lays out the basic text settings of the selected nodes as form rows. Values are first reduced to
 * one common value or a mixed marker, partly from the summary and partly from the nodes
 * themselves. Changes leave by different routes: decoration and case go through the text writer,
 * list style through setListType, and the remaining settings are written to the nodes as
 * properties. The number fields get their editing handlers from a shared factory.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import { isMixed, type Mixed } from '../../../../shared/design/interaction.ts'
import { directionOfText } from '../../../../shared/text/direction.ts'
import { NumericInput, SegmentedControl, Select, Switch, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { FormRow, FormRows } from '../Form.tsx'
import { createNumberFieldHandlers } from '../handlers.ts'
import { commonValue, idsOf, mixedNumber, mixedValue } from '../mixed.ts'
import { SwitchTextDirectionButton } from '../styles/SwitchTextDirectionButton.tsx'
import { VariableBindableField } from '../VariableBindableField.tsx'
import { commonListType, type ListType, setListType } from './text-lists.ts'
import { summaryValue, type TypeTabProps, useTextWriter } from './text-summary.ts'

/**
 * The direction is derived from the text data, not read from a property of the node.
 */
const isRightToLeft = (node: NodeRecord) => directionOfText(node.textData) === 'RTL'

export function TypeBasicsTab({ nodes, summary }: TypeTabProps) {
  const t = useT()
  const ed = useEditor()
  const write = useTextWriter(nodes)
  const refs = idsOf(nodes)
  // The last argument is the value to fall back on, and it matches the option that stands for no
  // decoration.
  const decoration: string | Mixed = summaryValue(summary, 'textDecoration', 'NONE')
  const letterCase: string | Mixed = summaryValue(summary, 'textCase', 'ORIGINAL')
  // A missing trim counts as NONE, so a text without the field and one with an explicit NONE don't
  // appear as mixed.
  const trim = mixedValue(nodes.map((node) => node.leadingTrim ?? 'NONE'))
  // This is compared with true below, because a mixed value is neither true nor false. The switch
  // then shows as off, and turning it on truncates all selected texts.
  const truncated = mixedValue(nodes.map((node) => node.textTruncation === 'ENDING'))
  const list = commonValue(nodes, (node) => commonListType(ed.engine, node))
  // Builds the row for paragraph spacing or indent. The field is the node property to read and
  // write, while bound names the same setting for variable binding. The label is translated for
  // display but passed untranslated to the handlers. A missing amount counts as 0, and the last
  // handler keeps results from going below zero, so -2 becomes 0.
  const amount = (
    field: 'paragraphSpacing' | 'paragraphIndent',
    bound: 'PARAGRAPH_SPACING' | 'PARAGRAPH_INDENT',
    label: string,
  ) => (
    <FormRow label={t(label)}>
      <VariableBindableField nodes={nodes} fields={[bound]}>
        <NumericInput
          label={t(label)}
          prefix={field === 'paragraphIndent' ? '24.text.indent' : '24.text.paragraph'}
          min={0}
          value={mixedNumber(nodes.map((node) => node[field] ?? 0))}
          {...createNumberFieldHandlers(
            ed,
            label,
            refs,
            (node) => node[field] ?? 0,
            (_, value) => ({ [field]: value }),
            (value) => Math.max(0, value),
          )}
        />
      </VariableBindableField>
    </FormRow>
  )
  // Alignment, trim and truncation apply to whole nodes, so they use setProps and not the text
  // writer. Turning truncation off writes only textTruncation and doesn't touch maxLines. The line
  // limit appears only if all selected texts are truncated; it is rounded to whole lines, so 2.6
  // is stored as 3, and clearing the field stores 0. The direction button needs the length check
  // because every() returns true for an empty list, which would make an empty selection count as
  // right-to-left.
  return (
    <FormRows data-labels="wide">
      <FormRow label={t('Alignment')}>
        <SegmentedControl
          fullWidth
          label={t('Horizontal alignment')}
          value={mixedValue(nodes.map((node) => node.textAlignHorizontal ?? 'LEFT'))}
          options={[
            { value: 'LEFT', icon: '24.text.left', tooltip: t('Text align left') },
            { value: 'CENTER', icon: '24.text.center', tooltip: t('Text align center') },
            { value: 'RIGHT', icon: '24.text.right', tooltip: t('Text align right') },
            { value: 'JUSTIFIED', icon: '24.text.justify', tooltip: t('Text align justified') },
          ]}
          onChange={(textAlignHorizontal) => ed.setProps(refs, { textAlignHorizontal }, 'Text align')}
        />
      </FormRow>
      <FormRow label={t('Decoration')}>
        <SegmentedControl<string>
          fullWidth
          label={t('Decoration')}
          value={decoration}
          options={[
            { value: 'NONE', icon: '24.minus.small', tooltip: t('None') },
            { value: 'UNDERLINE', icon: '24.underline', tooltip: t('Underline') },
            { value: 'STRIKETHROUGH', icon: '24.strikethrough', tooltip: t('Strikethrough') },
          ]}
          onChange={(textDecoration) => write({ textDecoration }, 'Text decoration')}
        />
      </FormRow>
      <FormRow label={t('Case')}>
        <Select<string>
          label={t('Case')}
          value={letterCase}
          options={[
            { value: 'ORIGINAL', label: t('As typed') },
            { value: 'UPPER', label: t('Uppercase') },
            { value: 'LOWER', label: t('Lowercase') },
            { value: 'TITLE', label: t('Title case') },
            { value: 'SMALL_CAPS', label: t('Small caps') },
          ]}
          onChange={(textCase) => write({ textCase }, 'Letter case')}
        />
      </FormRow>
      <FormRow label={t('List style')}>
        <SegmentedControl<ListType>
          fullWidth
          label={t('List style')}
          value={list}
          options={[
            { value: 'PLAIN', icon: '24.minus.small', tooltip: t('No list') },
            { value: 'UNORDERED_LIST', icon: '24.list.bullet', tooltip: t('Bulleted list') },
            { value: 'ORDERED_LIST', label: '1.', tooltip: t('Numbered list') },
          ]}
          onChange={(type) => setListType(ed, refs, type)}
        />
      </FormRow>
      {amount('paragraphSpacing', 'PARAGRAPH_SPACING', 'Paragraph spacing')}
      {amount('paragraphIndent', 'PARAGRAPH_INDENT', 'Paragraph indent')}
      <FormRow label={t('Vertical trim')}>
        <Select
          label={t('Vertical trim')}
          value={trim}
          options={[
            { value: 'NONE', label: t('Standard') },
            { value: 'CAP_HEIGHT', label: t('Cap height to baseline') },
          ]}
          onChange={(leadingTrim) => ed.setProps(refs, { leadingTrim }, 'Vertical trim')}
        />
      </FormRow>
      <FormRow label={t('Truncate text')}>
        <span className="type-truncate">
          <Switch
            label={t('Truncate text')}
            checked={truncated === true}
            onChange={(on) => ed.setProps(refs, { textTruncation: on ? 'ENDING' : 'NONE' }, 'Truncate text')}
          />
          {truncated === true && (
            <NumericInput
              label={t('Max lines')}
              min={0}
              max={10_000}
              precision={0}
              placeholder={t('Max lines')}
              value={nullIfZero(mixedNumber(nodes.map((node) => node.maxLines ?? 0)))}
              onClear={() => ed.setProps(refs, { maxLines: 0 }, 'Max lines')}
              {...createNumberFieldHandlers(
                ed,
                'Max lines',
                refs,
                (node) => node.maxLines ?? 0,
                (_, value) => ({ maxLines: Math.round(value) }),
                (value) => Math.max(0, value),
              )}
            />
          )}
        </span>
      </FormRow>
      <FormRow label={t('Direction')}>
        <SwitchTextDirectionButton refs={refs} rtl={nodes.length > 0 && nodes.every(isRightToLeft)} />
      </FormRow>
    </FormRows>
  )
}

/**
 * Zero stands for no line limit. It becomes null so that the field has no number to show and can
 * display its placeholder, while 3 stays 3 and a mixed value passes through unchanged.
 */
const nullIfZero = (lines: number | Mixed | null) => (isMixed(lines) ? lines : lines || null)
