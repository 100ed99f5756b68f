/*
 * Provides two popovers for variable settings, one for a single variable and one for a selection.
 * Both look up the variables by id on each render and write each change at once through the
 * functions of `variables/index.ts`, so there is no draft and no save step. Both render nothing
 * when none of their variables can be found. The scope checkboxes report a single change, and the
 * popovers turn it into a full scope list before they write it.
 */
import type { ReactNode } from 'react'
import { tp } from '../../../../shared/i18n/index.ts'
import { SCOPE_OPTIONS, setScopeEnabled } from '../../../../shared/variables/scopes.ts'
import { Checkbox, MIXED, Popover, TextArea, TextInput, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { useLocalAssets } from '../../panel/variables/pills.tsx'
import {
  joinGroupName,
  renameVariable,
  splitName,
  updateVariable,
  updateVariables,
} from '../../variables/index.ts'
import { ScopeChecklist } from './ScopeChecklist.tsx'

/**
 * The part of the props that both popovers pass on to `Popover` unchanged through `...place`.
 */
interface PopoverPosition {
  anchor: DOMRect
  onClose: () => void
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="variables-section">
    <h3>{title}</h3>
    {children}
  </section>
)

/**
 * `platform` is the value that is stored in a variable's code syntax and compared exactly,
 * including case: 'iOS' matches, 'IOS' wouldn't. `label` is the visible text and isn't translated.
 */
const PLATFORMS = [
  { platform: 'WEB', label: 'Web' },
  { platform: 'ANDROID', label: 'Android' },
  { platform: 'iOS', label: 'iOS' },
]

/** Edits a variable's name, description, scopes, code syntax and publishing. Its values are edited in the table. */
export function EditVariablePopover({ id, ...place }: PopoverPosition & { id: string }) {
  const t = useT()
  const ed = useEditor()
  const variable = useLocalAssets().lookup.variable(id)
  // The variable can disappear while the popover is open, for example when it's deleted. This
  // check comes after the hooks, as React needs them called in the same order on each render.
  if (!variable) return null
  const { name, type, description, scopes, codeSyntax, hidden } = variable
  // Only the last part of the name is shown in the field. On commit, the group is joined to it
  // again, so the user doesn't have to retype it.
  const { group, leaf } = splitName(name)
  return (
    <Popover {...place} width={280} placement="bottom-start" title={t('Edit variable')}>
      <div className="variables-form" data-edit-variable={name}>
        <TextInput
          label={t('Name')}
          autoFocus
          value={leaf}
          onCommit={(text) => renameVariable(ed, id, joinGroupName(group, text))}
        />
        <TextArea
          label={t('Description')}
          placeholder={t('Description')}
          minRows={2}
          value={description}
          onCommit={(text) => updateVariable(ed, id, { description: text })}
        />
      </div>
      {SCOPE_OPTIONS[type].length > 0 && (
        <Section title={t('Scoping')}>
          <ScopeChecklist
            type={type}
            scopes={scopes}
            onChange={(scope, on) =>
              updateVariable(ed, id, { scopes: setScopeEnabled(type, scopes, scope, on) })
            }
          />
        </Section>
      )}
      <Section title={t('Code syntax')}>
        {PLATFORMS.map(({ platform, label }) => (
          <label key={platform} className="variables-platform">
            <span>{label}</span>
            <TextInput
              label={label}
              value={codeSyntax.find((each) => each.platform === platform)?.value ?? ''}
              onCommit={(value) => {
                // The list is written as a whole, so the entries of the other platforms must be
                // carried over. The changed entry moves to the end: with WEB "a" and iOS "b",
                // setting WEB to "c" gives iOS "b", WEB "c". The order doesn't affect the fields,
                // which find their entry by platform.
                const others = codeSyntax.filter((each) => each.platform !== platform)
                updateVariable(ed, id, { codeSyntax: [...others, { platform, value }] })
              }}
            />
          </label>
        ))}
      </Section>
      <Section title={t('Publishing')}>
        <Checkbox
          tone="panel"
          label={t('Hide from publishing')}
          checked={hidden}
          onChange={(next) => updateVariable(ed, id, { hidden: next })}
        />
      </Section>
    </Popover>
  )
}

/** Edits several variables at once: whether they are published and, if all have the same type, their scopes. */
export function EditVariablesPopover({ ids, ...place }: PopoverPosition & { ids: readonly string[] }) {
  const t = useT()
  const ed = useEditor()
  const { lookup } = useLocalAssets()
  // Ids without a variable are dropped, since `flatMap` flattens the empty array away. With three
  // ids of which one is missing, the title counts two variables.
  const variables = ids.flatMap((id) => lookup.variable(id) ?? [])
  const [first] = variables
  if (!first) return null
  // The first variable stands for the whole selection: the checklist shows its scopes, and a
  // change to them is written to all ids. Variables that had other scopes before then get the same
  // list.
  const { type, scopes } = first
  // Scope options depend on the type, so one checklist can't serve a selection of mixed types. A
  // note takes its place.
  const alike = variables.every((each) => each.type === type)
  // Decides between the three states of the checkbox. Of three variables, 3 hidden gives checked,
  // 1 or 2 gives `MIXED`, and 0 gives unchecked.
  const hidden = variables.filter((each) => each.hidden).length
  return (
    <Popover
      {...place}
      width={280}
      placement="bottom-start"
      label={t('Edit variables')}
      title={tp(variables.length, 'Edit {n} variable', 'Edit {n} variables')}
    >
      {!alike && <p className="variables-note">{t('Scoping is available for variables of one type')}</p>}
      {alike && SCOPE_OPTIONS[type].length > 0 && (
        <Section title={t('Scoping')}>
          <ScopeChecklist
            type={type}
            scopes={scopes}
            onChange={(scope, on) =>
              updateVariables(ed, ids, { scopes: setScopeEnabled(type, scopes, scope, on) })
            }
          />
        </Section>
      )}
      <Section title={t('Publishing')}>
        <Checkbox
          tone="panel"
          label={t('Hide from publishing')}
          checked={hidden === variables.length || (hidden > 0 && MIXED)}
          onChange={(next) => updateVariables(ed, ids, { hidden: next })}
        />
      </Section>
    </Popover>
  )
}
