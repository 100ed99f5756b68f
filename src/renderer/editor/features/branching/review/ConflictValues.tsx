import { useEffect, useState } from 'react'
import type { Engine } from '../../../../../../engine/index.ts'
import { formatPropertyValue } from '../../../../../shared/dev/changes/values.ts'
import type { MergeChunk } from '../../../../../shared/merge/index.ts'
import type { VariableData } from '../../../../../shared/schema/index.ts'
import type { MergePreview, PreviewConflict } from '../../../../../shared/store/index.ts'
import { formatVariableValue } from '../../../../../shared/variables/format.ts'
import { isVarType, parseVariableData } from '../../../../../shared/variables/values.ts'
import { Spinner, useT } from '../../../../design/index.ts'
import { fieldDisplayName } from './changes.ts'
import type { MergeDocuments } from './sides.ts'

interface ConflictValuesProps {
  docs: MergeDocuments
  preview: MergePreview
  chunk: MergeChunk
}

/** Shows the conflicting values of both sides as text, for changes without an image, such as variables. */
export function ConflictValues({ docs, preview, chunk }: ConflictValuesProps) {
  const t = useT()
  /**
   * The main file's and the branch's engines, which know the names of layers and variables. Null while they load. Empty
   * if loading failed: then only the values are shown.
   */
  const [engines, setEngines] = useState<readonly Engine[] | null>(null)
  useEffect(() => {
    let open = true
    Promise.all((['main', 'branch'] as const).map((side) => docs.side(preview, side))).then(
      (sides) => open && setEngines(sides.map(({ engine }) => engine)),
      () => open && setEngines([]),
    )
    return () => {
      open = false
    }
  }, [docs, preview])
  const conflicts = preview.conflicts.filter(({ id }) => chunk.conflicts.includes(id))
  return (
    <div className="branch-values">
      {engines ? (
        conflicts.map((conflict) => (
          <p key={conflict.id}>
            <strong>{conflictLabel(engines, conflict)}</strong>
            <span>
              {t('Main file')}: {formatConflictValue(engines, conflict, conflict.main?.value)} · {t('Branch')}
              : {formatConflictValue(engines, conflict, conflict.branch?.value)}
            </span>
          </p>
        ))
      ) : (
        <Spinner size={16} />
      )}
    </div>
  )
}

const VARIABLE_VALUES_FIELD = 'variableDataValues'

const findNameOf = (engines: readonly Engine[], id: string): string | undefined =>
  engines
    .map((engine) => engine.readNode(id, { fields: ['name'] })?.name ?? engine.variable(id)?.name)
    .find(Boolean)

/**
 * Returns a label for a conflict, such as "Card, Fill" for the fill of the layer "Card". For a variable, adds the mode
 * if its collection has several.
 */
export function conflictLabel(
  versionEngines: readonly Engine[],
  { guid, field, itemKey }: Pick<PreviewConflict, 'guid' | 'field' | 'itemKey'>,
): string {
  const name = findNameOf(versionEngines, guid) ?? ''
  if (field !== VARIABLE_VALUES_FIELD)
    return [name, field && fieldDisplayName(field)].filter(Boolean).join(', ')
  const collections = versionEngines.flatMap((engine) => engine.variableCollections())
  const modes = collections.find((each) => each.modes.some(({ modeId }) => modeId === itemKey))?.modes ?? []
  const mode = modes.length > 1 && modes.find(({ modeId }) => modeId === itemKey)?.name
  return mode ? `${name}, ${mode}` : name
}

export function formatConflictValue(
  versionEngines: readonly Engine[],
  { field }: Pick<PreviewConflict, 'field'>,
  storedValue: unknown,
): string {
  const data =
    field === VARIABLE_VALUES_FIELD
      ? (storedValue as { variableData?: VariableData } | null)?.variableData
      : null
  const value = parseVariableData(data)
  if (!value) return formatPropertyValue(field ?? '', storedValue)
  if (value.kind === 'alias') return findNameOf(versionEngines, value.id) ?? value.id
  const type = data!.resolvedDataType
  return isVarType(type) ? formatVariableValue(type, value.value) : formatPropertyValue('', value.value)
}
