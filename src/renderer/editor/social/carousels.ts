import { groupBy } from '../../../shared/group-by.ts'
import { formatById, type PostData } from '../../../shared/social/index.ts'
import { type BoardPost, layoutOfBoard, type SocialBoard } from './board.ts'
import { socialId } from './records.ts'

/** Posts that are slides, or pages, of one carousel. */

export const hasSlides = (formatId: string): boolean => formatById(formatId)?.items !== undefined

/** Posts that once were slides may keep the record of it. */
export const isLaterSlide = ({ formatId, group }: Pick<PostData, 'formatId' | 'group'>): boolean =>
  !!group?.index && hasSlides(formatId)

/** A new post's: the next slide behind another, or the first of a carousel of its own. */
export function newSlide(formatId: string, behind?: PostData['group']): PostData['group'] {
  if (!hasSlides(formatId)) return null
  return behind ? { id: behind.id, index: behind.index + 1 } : { id: socialId(), index: 0 }
}

/** A post's record in another format: it may have no slides, or be where its carousel begins, and is checked anew. */
export const inOtherFormat = (post: PostData, formatId: string): PostData => ({
  ...post,
  ignored: formatId === post.formatId ? post.ignored : [],
  formatId,
  group: (hasSlides(formatId) && post.group) || newSlide(formatId),
})

interface Slide extends Pick<BoardPost, 'id'> {
  group: NonNullable<PostData['group']>
  /** 0 for the one at the back. */
  depth: number
}

/** The slides of a carousel follow the board, whoever moved them; one that was copied whole becomes two. */
export function misnumbered(board: SocialBoard): ReadonlyMap<string, Slide['group']> {
  const known = numbered.get(board)
  if (known) return known
  const wrong = renumbered(board)
  numbered.set(board, wrong)
  return wrong
}
/** Asked for each of its posts. */
const numbered = new WeakMap<SocialBoard, ReturnType<typeof misnumbered>>()

function renumbered(board: SocialBoard): ReadonlyMap<string, Slide['group']> {
  const wrong = new Map<string, Slide['group']>()
  const slides = new Map<string, Slide>()
  for (const [depth, { id, data }] of board.posts.entries())
    if (data.group) slides.set(id, { id, group: data.group, depth })
  if (!slides.size) return wrong
  const number = (carousel: string, own: readonly Slide[]) => {
    for (const [index, { id, group }] of own.entries())
      if (group.id !== carousel || group.index !== index) wrong.set(id, { id: carousel, index })
  }
  for (const { grids } of layoutOfBoard(board).sections)
    for (const { ids } of grids) {
      const own = ids.flatMap((id) => slides.get(id) ?? [])
      for (const [id, all] of groupBy(own, ({ group }) => group.id))
        for (const [copy, each] of wholeCopies(all).entries()) number(copy ? socialId() : id, each)
    }
  return wrong
}

/** Where each number stands there several times, all slides were copied at once: the copies lie in front. */
function wholeCopies(slides: readonly Slide[]): Slide[][] {
  const byNumber = [...groupBy(slides, ({ group }) => String(group.index)).values()]
  const count = byNumber.length > 1 ? Math.min(...byNumber.map(({ length }) => length)) : 1
  if (count === 1) return [[...slides]]
  const copyOf = new Map<Slide, number>()
  for (const same of byNumber)
    for (const [copy, slide] of same.sort((a, b) => a.depth - b.depth).entries())
      copyOf.set(slide, Math.min(copy, count - 1))
  return Array.from({ length: count }, (_, copy) => slides.filter((slide) => copyOf.get(slide) === copy))
}
