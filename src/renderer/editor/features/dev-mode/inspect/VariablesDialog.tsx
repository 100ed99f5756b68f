/*
 * Shows a table of variables for one collection at a time, with a row for each variable and a
 * column for each mode. The collections come from the engine, the user's choice is kept as an id,
 * and the variables are then read for the collection that this id resolves to. Both reads are
 * repeated when the viewer document is replaced.
 */
import { useMemo, useState } from 'react'
import { rgbToHex } from '../../../../../shared/design/color.ts'
import type { Color } from '../../../../../shared/schema/index.ts'
import { formatVariableValue } from '../../../../../shared/variables/format.ts'
import type { VarType } from '../../../../../shared/variables/values.ts'
import { Dialog, ScrollArea, Swatch, useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { CopyButton } from '../copy-buttons.tsx'
import { useViewerDoc } from '../viewer-doc.ts'

/** Dialog with all variables and their values in each mode. Clicking a value copies it. */
export function VariablesDialog({ onClose }: { onClose: () => void }) {
  const t = useT()
  const { engine } = useEditor()
  const doc = useViewerDoc()
  const collections = useMemo(() => engine.variableCollections({ includeRemote: true }), [doc])
  const [chosen, choose] = useState<string | null>(null)
  // The first collection is shown until the user chooses one, and also if the chosen collection no
  // longer exists.
  const collection = collections.find(({ id }) => id === chosen) ?? collections[0]
  // The dependency is the id, not the object, because every new read of the collections may return
  // new objects for the same collection.
  const variables = useMemo(
    () => (collection ? engine.variables(collection.id, { includeRemote: true }) : []),
    [doc, collection?.id],
  )
  // This check must stay below the hooks, because React needs the same hooks to run in every
  // render.
  if (!collection) return null
  return (
    <Dialog title={t('Variables')} size="large" open onClose={onClose} className="dev-variables">
      <nav aria-label={t('Collections')}>
        {collections.map(({ id, name }) => (
          <button
            key={id}
            type="button"
            aria-current={id === collection.id || undefined}
            onClick={() => choose(id)}
          >
            {name}
          </button>
        ))}
      </nav>
      <ScrollArea axis="both">
        <table aria-label={collection.name}>
          <thead>
            <tr>
              <th>{t('Name')}</th>
              {collection.modes.map(({ modeId, name }) => (
                <th key={modeId}>{name}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {variables.map((variable) => (
              <tr key={variable.id}>
                <td>
                  <CopyButton text={variable.name}>{variable.name}</CopyButton>
                </td>
                {collection.modes.map(({ modeId }) => (
                  <td key={modeId}>
                    <VariableCell
                      type={variable.resolvedType as VarType}
                      value={(variable.resolvedValuesByMode as Record<string, unknown>)[modeId]}
                    />
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </ScrollArea>
    </Dialog>
  )
}

/**
 * A color gets a swatch next to its text. An alpha of 0.5 becomes an opacity of 50, and a color
 * without alpha counts as fully opaque, 100. If the formatted text is empty, a dash is displayed,
 * but it isn't part of the text given to the copy button.
 */
function VariableCell({ type, value }: { type: VarType; value: unknown }) {
  const text = formatVariableValue(type, value)
  const color = type === 'COLOR' && value ? (value as Color) : null
  return (
    <CopyButton text={text}>
      {color && <Swatch size={16} color={rgbToHex(color)} opacity={(color.a ?? 1) * 100} />}
      {text || '—'}
    </CopyButton>
  )
}
