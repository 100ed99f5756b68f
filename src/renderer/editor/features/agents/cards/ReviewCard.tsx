/*
 * Shows the result of a review: the frames with their thumbnails and problems, which the user can
 * untick before asking for fixes. The selection lives in ReviewCard until it goes to
 * studio.answerCard, and card.answer then decides the closing line. A click on a canvas marker
 * arrives through the editor's ui store and scrolls the matching row into view. ReviewedFrameImage
 * loads its picture separately and lays the problem boxes over it.
 */
import { useContext, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { ReviewCard as Review, ReviewProblem } from '../../../../../shared/agents/chats.ts'
import { tp } from '../../../../../shared/i18n/index.ts'
import { CHECK_TITLE } from '../../../../../shared/social/problems.ts'
import { Button, Checkbox, Icon, useT } from '../../../../design/index.ts'
import { EditorContext } from '../../../controller/controller.ts'
import { useAgents } from '../agents-context.ts'
import { useDispatchCardEvents } from './card-events.ts'

/**
 * The entries after the spread win over entries of CHECK_TITLE with the same key.
 */
const PROBLEM_LABELS: Readonly<Record<string, string>> = {
  ...CHECK_TITLE,
  'sharp-text': 'Text',
  'soft-text': 'Blurred text',
  shape: 'Shape',
  extra: 'Too much',
  missing: 'Missing',
  layout: 'Layout',
  brand: 'Brand',
}
/**
 * Used when there is no editor context. It must return a function, which React calls to
 * unsubscribe, and as a constant it doesn't make React subscribe anew at each render.
 */
const neverSubscribe = () => () => {}

/** Returns the problem whose marker the user clicked on the canvas, or null. */
function useProblemClickedOnCanvas(): { post: string; problem: string } | null {
  const ui = useContext(EditorContext)?.ui
  // React compares the results of the second function by identity, so it hands on the stored
  // object as it is. Building a new object here would look like a change each time and cause
  // endless rendering.
  return useSyncExternalStore(ui?.subscribe ?? neverSubscribe, () => ui?.get().socialProblem ?? null)
}

/**
 * Lists the frames that the manager has reviewed with the problems in each, and lets the user choose which ones to fix.
 */
export function ReviewCard({ card, open }: { card: Review; open: boolean }) {
  const t = useT()
  const { studio } = useAgents()
  const { items } = card.report
  const all = items.flatMap(({ problems }) => problems.map(({ id }) => id))
  // Holds the unticked ids instead of the ticked ones, so that problems start out selected, even
  // those that a later report adds. With problems a, b and c and left = [b], fix is [a, c].
  const [left, setLeft] = useState<readonly string[]>([])
  const fix = all.filter((id) => !left.includes(id))
  const pinned = useProblemClickedOnCanvas()
  const section = useDispatchCardEvents(open)
  const marked = useRef<HTMLLIElement>(null)
  // Effects run after the refs are updated, so this already sees the newly marked row. If the
  // clicked problem isn't in this card, the ref is null and nothing scrolls. "nearest" doesn't
  // move a row that is already in view.
  useEffect(() => marked.current?.scrollIntoView({ block: 'nearest' }), [pinned])

  // without problems there is nothing to choose, so the card is answered at once
  const { answer } = card
  // Requires an open card, so that a closed one isn't answered again when it is shown later.
  const isSettled = open && all.length === 0
  useEffect(() => {
    if (isSettled) studio?.answerCard(card.id, { fix: [] })
  }, [studio, card.id, isSettled])

  const isPinned = (nodeId: string, { id }: ReviewProblem) => pinned?.post === nodeId && pinned.problem === id
  // A plain lookup would also find inherited names such as "constructor" and pass a function to t.
  // An unknown kind is shown as it is.
  const lineOf = ({ kind, detail }: ReviewProblem) =>
    `${Object.hasOwn(PROBLEM_LABELS, kind) ? t(PROBLEM_LABELS[kind]!) : kind}: ${detail}`
  // "Leave as is" sends an answer without a fix list, which counts as 0 here and selects the "Left
  // as is" note.
  const fixing = answer?.fix?.length ?? 0
  return (
    <section ref={section} className="agent-card" aria-label={t('Review')}>
      <h4>{t('Review')}</h4>
      {items.map(({ nodeId, name, ok, problems }) => (
        <div key={nodeId} className="agent-reviewed">
          <ReviewedFrameImage
            cardId={card.id}
            nodeId={nodeId}
            size={56}
            boxes={problems.flatMap(({ box }) => (box ? [box] : []))}
          />
          <div>
            <strong>
              {ok && <Icon name="16.check" />}
              {name}
            </strong>
            <ul>
              {problems.map((problem) => (
                <li
                  key={problem.id}
                  ref={isPinned(nodeId, problem) ? marked : undefined}
                  aria-current={isPinned(nodeId, problem) || undefined}
                >
                  {open ? (
                    <Checkbox
                      label={lineOf(problem)}
                      checked={fix.includes(problem.id)}
                      onChange={(isOn) =>
                        setLeft(isOn ? left.filter((id) => id !== problem.id) : [...left, problem.id])
                      }
                    />
                  ) : (
                    lineOf(problem)
                  )}
                </li>
              ))}
            </ul>
          </div>
        </div>
      ))}
      {open && all.length > 0 && (
        <div className="agent-card-buttons">
          <Button
            variant="primary"
            disabled={fix.length === 0}
            onClick={() => studio?.answerCard(card.id, { fix })}
          >
            {t('Fix selected')}
          </Button>
          <Button onClick={() => studio?.answerCard(card.id, { cancelled: true })}>{t('Leave as is')}</Button>
        </div>
      )}
      {answer && all.length > 0 && (
        <p className="agent-note">
          {fixing > 0 ? tp(fixing, 'Fixing {n} problem', 'Fixing {n} problems') : t('Left as is')}
        </p>
      )}
    </section>
  )
}

/**
 * The size is the width in px, and also the minimum height until the picture is there. The boxes
 * are measured in the units of the frame, not of the thumbnail.
 */
interface ThumbProps {
  cardId: string
  nodeId: string
  size: number
  boxes: readonly NonNullable<ReviewProblem['box']>[]
}

/** The image of a frame, with a box around each problem. */
export function ReviewedFrameImage({ cardId, nodeId, size, boxes }: ThumbProps) {
  const { studio } = useAgents()
  const [picture, setPicture] = useState<string | null>(null)
  useEffect(() => {
    // Set when the image is removed or another frame is requested, so that a late result can't
    // replace the newer picture. A failed request is ignored and leaves the picture unchanged.
    let isGone = false
    studio?.thumbnail(nodeId, cardId).then(
      (found) => !isGone && setPicture(found),
      () => {},
    )
    return () => {
      isGone = true
    }
  }, [studio, nodeId, cardId])
  const frame = studio?.frameSize(nodeId)
  // Percentages keep the boxes in place at any thumbnail size: x = 270 in a frame 1080 wide gives
  // 25%.
  const share = (part: number, whole: number) => `${(part / whole) * 100}%`
  return (
    <span className="agent-thumb" style={{ width: size, minHeight: picture ? undefined : size }}>
      {picture && <img src={picture} alt="" draggable={false} />}
      {picture &&
        frame &&
        boxes.map(({ x, y, width, height }) => (
          <i
            key={`${x} ${y} ${width} ${height}`}
            style={{
              left: share(x, frame.width),
              top: share(y, frame.height),
              width: share(width, frame.width),
              height: share(height, frame.height),
            }}
          />
        ))}
    </span>
  )
}
