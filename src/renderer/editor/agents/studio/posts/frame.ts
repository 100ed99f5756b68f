import type { StudioPost } from '../../../../../shared/agents/briefs.ts'
import { bytesToBase64 } from '../../../../../shared/schema/index.ts'
import type { ManagerEnv, StudioImage } from '../env.ts'
import { answerOf, placePicture } from '../pictures/place.ts'
import { drawFrame, type FrameWanted, findFrame } from './drawn.ts'

/** The frame of a post, as the chat knows it by now. In design files a worker has yet to draw it. */
export class PostFrame {
  readonly #env: ManagerEnv
  readonly #post: StudioPost
  readonly #drawn: FrameWanted | null
  readonly #before: ReadonlySet<string>

  constructor(env: ManagerEnv, post: StudioPost, drawn: FrameWanted | null) {
    this.#env = env
    this.#post = post
    this.#drawn = drawn
    this.#before = new Set(drawn ? env.read(post.pageId)?.childIds : [])
  }

  #note(patch: Partial<StudioPost>) {
    const isOurs = ({ imageTaskId }: StudioPost) => imageTaskId === this.#post.imageTaskId
    this.#env.setData(({ posts = [] }) => ({
      posts: posts.map((each) => (isOurs(each) ? { ...each, ...patch } : each)),
    }))
  }

  /** Null for one that isn't drawn yet, and for one that somebody deleted. */
  find(): string | null {
    const id = this.#known()
    return id && this.#env.read(id) ? id : null
  }

  #known(): string | undefined {
    const { data } = this.#env
    const now = data().posts?.find(({ imageTaskId }) => imageTaskId === this.#post.imageTaskId) ?? this.#post
    if (now.frameNodeId || !this.#drawn) return now.frameNodeId
    const found = findFrame(this.#env, this.#post.pageId, this.#drawn, this.#before)
    if (found) this.#note({ frameNodeId: found })
    return found ?? undefined
  }

  /** `mayDraw`: nobody will draw the frame any more. What somebody deleted doesn't come back. */
  async fill(picture: StudioImage, { isTemplate, mayDraw }: { isTemplate: boolean; mayDraw: boolean }) {
    const env = this.#env
    if (this.#drawn && mayDraw && !this.#known()) {
      const frameNodeId = await drawFrame(env, this.#post.pageId, this.#drawn)
      if (frameNodeId) this.#note({ frameNodeId })
    }
    const nodeId = this.find()
    if (!nodeId) return
    if (isTemplate && env.pictureSlot(nodeId)) {
      const filling = { data: bytesToBase64(picture.data), scaleMode: 'FILL' }
      await answerOf(env.tool('fill_slots', { nodeId, picture: filling }), "The slot wasn't filled.")
    } else this.#note({ pictureNodeId: await placePicture(env, nodeId, picture) })
  }
}
