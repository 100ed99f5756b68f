import type { EngineCalls } from '../../../../engine/index.ts'
import { groupBy } from '../../../shared/group-by.ts'
import { formatById, type PostData, withPost } from '../../../shared/social/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { type BoardPost, layoutOfBoard, type SocialBoard } from './board.ts'
import { pluginDataOf, socialId } from './records.ts'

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

interface Slide extends Pick<BoardPost, 'id' | 'data'> {
  group: NonNullable<PostData['group']>
  /** 0 for the one at the back. */
  depth: number
}
type EachWrite = Parameters<EngineCalls['setEach']>[0][number]

/** The slides of a carousel follow the board, whoever moved them; one that was copied whole becomes two. */
export function misnumbered(ed: EditorController, board: SocialBoard): EachWrite[] {
  const slides = new Map<string, Slide>()
  for (const [depth, { id, data }] of board.posts.entries())
    if (data.group) slides.set(id, { id, data, group: data.group, depth })
  if (!slides.size) return []
  const number = (carousel: string, own: readonly Slide[]) =>
    own.flatMap(({ id, data, group }, index): EachWrite[] => {
      if (group.id === carousel && group.index === index) return []
      const pluginData = withPost(pluginDataOf(ed, id), { ...data, group: { id: carousel, index } })
      return [{ refs: [id], fields: { pluginData } }]
    })
  return layoutOfBoard(board).sections.flatMap(({ grids }) =>
    grids.flatMap(({ ids }) => {
      const own = ids.flatMap((id) => slides.get(id) ?? [])
      return [...groupBy(own, ({ group }) => group.id)].flatMap(([id, all]) =>
        wholeCopies(all).flatMap((each, copy) => number(copy ? socialId() : id, each)),
      )
    }),
  )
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
