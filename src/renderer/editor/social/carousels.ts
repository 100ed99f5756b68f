import { groupBy } from '../../../shared/group-by.ts'
import { findFormat, type PostData } from '../../../shared/social/index.ts'
import { type BoardPost, layoutOfBoard, type SocialBoard } from './board.ts'
import { newSocialId } from './post-data.ts'

/** Functions for carousels. Each slide of a carousel is a separate post. */

export const hasSlides = (formatId: string): boolean => findFormat(formatId)?.items !== undefined

/**
 * Whether a post is a slide of a carousel, but not the first one. If the post's format has no slides, the post may
 * still have data of a former carousel, which is ignored.
 */
export const isLaterSlide = ({ formatId, group }: Pick<PostData, 'formatId' | 'group'>): boolean =>
  !!group?.index && hasSlides(formatId)

/**
 * Returns the carousel data of a new post: the slide after `previousSlide`, or the first slide of a new carousel. Null
 * if the format has no slides.
 */
export function createSlideGroup(formatId: string, previousSlide?: PostData['group']): PostData['group'] {
  if (!hasSlides(formatId)) return null
  return previousSlide
    ? { id: previousSlide.id, index: previousSlide.index + 1 }
    : { id: newSocialId(), index: 0 }
}

/**
 * Returns a post's data for another format. If the format has no slides, the post no longer belongs to a carousel.
 * Problems that the user chose to ignore are reported again.
 */
export const postDataInFormat = (post: PostData, formatId: string): PostData => ({
  ...post,
  ignored: formatId === post.formatId ? post.ignored : [],
  formatId,
  group: (hasSlides(formatId) && post.group) || createSlideGroup(formatId),
})

interface Slide extends Pick<BoardPost, 'id'> {
  group: NonNullable<PostData['group']>
  /** Position in the stacking order of the page. The post at the back has 0. */
  depth: number
}

/**
 * Returns the correct carousel data for all slides whose stored data is wrong, by post id. Slides are numbered in the
 * order of the board. If a whole carousel was copied, the copies form a new carousel.
 */
export function slideCorrections(board: SocialBoard): ReadonlyMap<string, Slide['group']> {
  const known = cachedCorrections.get(board)
  if (known) return known
  const wrong = computeSlideCorrections(board)
  cachedCorrections.set(board, wrong)
  return wrong
}
/** Caches the results of `slideCorrections`, because it is called once for each post of a board. */
const cachedCorrections = new WeakMap<SocialBoard, ReturnType<typeof slideCorrections>>()

function computeSlideCorrections(board: SocialBoard): ReadonlyMap<string, Slide['group']> {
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
        for (const [copy, each] of splitCopiedCarousels(all).entries())
          number(copy ? newSocialId() : id, each)
    }
  return wrong
}

/**
 * Separates the copies of a carousel. If every slide number occurs several times, the whole carousel was copied, and
 * the copies are in front of the originals.
 */
function splitCopiedCarousels(slides: readonly Slide[]): Slide[][] {
  const byNumber = [...groupBy(slides, ({ group }) => String(group.index)).values()]
  const count = byNumber.length > 1 ? Math.min(...byNumber.map(({ length }) => length)) : 1
  if (count === 1) return [[...slides]]
  const copyOf = new Map<Slide, number>()
  for (const same of byNumber)
    for (const [copy, slide] of same.sort((a, b) => a.depth - b.depth).entries())
      copyOf.set(slide, Math.min(copy, count - 1))
  return Array.from({ length: count }, (_, copy) => slides.filter((slide) => copyOf.get(slide) === copy))
}
