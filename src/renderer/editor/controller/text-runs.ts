import type { NodeRecord } from '../../../../engine/index.ts'
import type { EditorController } from './controller.ts'

/** A stretch of a text that looks alike throughout. */
export interface TextRun {
  ref: string
  from: number
  to: number
  look: Partial<NodeRecord>
}

export const isText = ({ type }: Pick<NodeRecord, 'type'>): boolean => type === 'TEXT' || type === 'TEXT_PATH'

/** The runs of the texts among the layers; of one that is being edited, those of its selected words. */
export function textRuns({ engine }: EditorController, refs: readonly string[]): TextRun[][] {
  return engine
    .readNodes(refs)
    .filter(isText)
    .map((node) => {
      const { guid, textData } = node
      const { textEdit } = engine
      const edited = textEdit?.active && textEdit.ref === guid ? textEdit : null
      const ends = edited
        ? [edited.selStart ?? 0, edited.selEnd ?? 0]
        : [0, textData?.characters?.length ?? 0]
      const [start, end] = [Math.min(...ends), Math.max(...ends)]
      const styles = textData?.characterStyleIDs ?? []
      const starts = [start]
      for (let at = start + 1; at < end; at++)
        if ((styles[at] ?? 0) !== (styles[at - 1] ?? 0)) starts.push(at)
      return starts.map((from, i) => {
        const to = starts[i + 1] ?? end
        const values = engine.textRangeStyle(guid, { from, to })?.values as Partial<NodeRecord> | undefined
        return { ref: guid, from, to, look: values ?? node }
      })
    })
}

/** Changes texts as one step, each run by what it looks like: words of another size or weight stay different. */
export function changeRuns(
  ed: EditorController,
  label: string,
  texts: readonly (readonly TextRun[])[],
  change: (run: TextRun) => Record<string, unknown> | null,
): void {
  // read before anything is written: a line is as high as the highest of its runs
  const wanted = texts.map((runs) => runs.map((run) => ({ ...run, fields: change(run) })))
  ed.batch(label, () => {
    for (const runs of wanted) {
      for (const { ref, from, to, fields } of runs) {
        if (!fields) continue
        // a text that looks alike all over keeps no styles of runs
        if (runs.length > 1) ed.engine.setStyleRange({ from, to })
        ed.engine.setProps([ref], fields)
      }
    }
  })
}
