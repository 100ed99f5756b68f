import { Fragment, memo, type ReactNode } from 'react'

/**
 * Renders the formatting of agents' answers: paragraphs, lists, bold text and code. All other markup is shown as plain
 * text.
 */

const LIST_MARKER = /^\s*(?:[-*•]|\d+\.)\s+/

/** Renders bold text and code within a line. */
export function renderInlineMarkup(line: string): ReactNode[] {
  return line.split(/(\*\*[^*]+\*\*|`[^`]+`)/).map((piece, i) => {
    // splitting by a pattern with a group puts the matches at odd indexes
    if (i % 2 === 0) return piece
    if (piece.startsWith('*')) return <strong key={i}>{piece.slice(2, -2)}</strong>
    return <code key={i}>{piece.slice(1, -1)}</code>
  })
}

/** A paragraph or a list. It is memoised, so that a new word renders only the last paragraph of a long answer again. */
const ParagraphOrList = memo(function Block({ text }: { text: string }) {
  const lines = text.split('\n')
  if (lines.every((line) => LIST_MARKER.test(line)))
    return (
      <ul>
        {lines.map((line, i) => (
          <li key={i}>{renderInlineMarkup(line.replace(LIST_MARKER, ''))}</li>
        ))}
      </ul>
    )
  return (
    <p>
      {lines.map((line, i) => (
        <Fragment key={i}>
          {i > 0 && <br />}
          {renderInlineMarkup(line)}
        </Fragment>
      ))}
    </p>
  )
})

export const renderAnswerText = (text: string): ReactNode[] =>
  text
    .trim()
    .split(/\n{2,}/)
    .filter(Boolean)
    .map((block, i) => <ParagraphOrList key={i} text={block} />)

export const AnswerText = memo(function AnswerText({ text }: { text: string }) {
  return <div className="agent-text">{renderAnswerText(text)}</div>
})
