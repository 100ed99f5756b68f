/** Compares two versions of a piece of code line by line. */

export interface ComparedLine {
  text: string
  changed: boolean
}

/**
 * Maximum number of pairs of lines to compare. With more, all lines between the common beginning and the common end
 * count as changed.
 */
const MOST_PAIRS = 4_000_000

export function diffCodeLines(
  before: string,
  after: string,
): { before: ComparedLine[]; after: ComparedLine[] } {
  const [old, now] = [linesOf(before), linesOf(after)]
  let start = 0
  while (start < old.length && old[start] === now[start]) start++
  let end = 0
  while (end < Math.min(old.length, now.length) - start && old.at(-1 - end) === now.at(-1 - end)) end++
  const kept = findCommonLineIndexes(old.slice(start, old.length - end), now.slice(start, now.length - end))
  const marked = (lines: readonly string[], same: ReadonlySet<number>) =>
    lines.map((text, i) => ({
      text,
      changed: i >= start && i < lines.length - end && !same.has(i - start),
    }))
  return { before: marked(old, kept.before), after: marked(now, kept.after) }
}

const linesOf = (text: string) => (text ? text.split('\n') : [])

/** Returns the indexes of the unchanged lines in both versions. They form the longest common subsequence. */
function findCommonLineIndexes(before: readonly string[], after: readonly string[]) {
  const kept = { before: new Set<number>(), after: new Set<number>() }
  const width = after.length + 1
  if (!before.length || !after.length || before.length * after.length > MOST_PAIRS) return kept
  // For each pair of lines, the length of the longest common subsequence from there to the end.
  const shared = new Uint32Array((before.length + 1) * width)
  for (let i = before.length - 1; i >= 0; i--)
    for (let j = after.length - 1; j >= 0; j--)
      shared[i * width + j] =
        before[i] === after[j]
          ? shared[(i + 1) * width + j + 1]! + 1
          : Math.max(shared[(i + 1) * width + j]!, shared[i * width + j + 1]!)
  for (let i = 0, j = 0; i < before.length && j < after.length; ) {
    if (before[i] === after[j]) {
      kept.before.add(i++)
      kept.after.add(j++)
    } else if (shared[(i + 1) * width + j]! >= shared[i * width + j + 1]!) i++
    else j++
  }
  return kept
}

/** Returns one version as text, with "-" or "+" in front of the changed lines. */
export const formatComparedLines = (lines: readonly ComparedLine[], sign: '-' | '+'): string =>
  lines.map(({ text, changed }) => `${changed ? sign : ' '} ${text}`).join('\n')
