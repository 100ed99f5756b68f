import { Fragment, memo, type ReactNode } from 'react'

/** The little markup of answers: paragraphs, lists, bold words and code. Everything else is shown as it was written. */

const MARKER = /^\s*(?:[-*•]|\d+\.)\s+/

/** Bold and code within a line. */
export function inline(line: string): ReactNode[] {
  return line.split(/(\*\*[^*]+\*\*|`[^`]+`)/).map((piece, i) => {
    // every second piece is what was found
    if (i % 2 === 0) return piece
    if (piece.startsWith('*')) return <strong key={i}>{piece.slice(2, -2)}</strong>
    return <code key={i}>{piece.slice(1, -1)}</code>
  })
}

/** On its own, so that a long answer draws only its last paragraph for a new word. */
const Block = memo(function Block({ text }: { text: string }) {
  const lines = text.split('\n')
  if (lines.every((line) => MARKER.test(line)))
    return (
      <ul>
        {lines.map((line, i) => (
          <li key={i}>{inline(line.replace(MARKER, ''))}</li>
        ))}
      </ul>
    )
  return (
    <p>
      {lines.map((line, i) => (
        <Fragment key={i}>
          {i > 0 && <br />}
          {inline(line)}
        </Fragment>
      ))}
    </p>
  )
})

export const renderText = (text: string): ReactNode[] =>
  text
    .trim()
    .split(/\n{2,}/)
    .filter(Boolean)
    .map((block, i) => <Block key={i} text={block} />)

export const AnswerText = memo(function AnswerText({ text }: { text: string }) {
  return <div className="agent-text">{renderText(text)}</div>
})
