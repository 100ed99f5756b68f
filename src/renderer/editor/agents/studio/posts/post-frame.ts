import type { StudioPost } from '../../../../../shared/agents/post-briefs.ts'
import { bytesToBase64 } from '../../../../../shared/schema/index.ts'
import type { ManagerEnv, StudioImage } from '../manager-env.ts'
import { parseToolResult, placeImage } from '../pictures/place-image.ts'
import { createEmptyFrame, findDrawnFrame } from './frame-rows.ts'

type Picture = Pick<StudioImage, 'data' | 'mime'>

/** The frame that shows a post. In design files, the frame doesn't exist until an agent has drawn it. */
export class PostFrame {
  readonly #env: ManagerEnv
  readonly #post: StudioPost
  readonly #before: ReadonlySet<string>

  /** `before` contains the ids of frames that already existed, so none of them can be this post's frame. */
  constructor(
    env: ManagerEnv,
    post: StudioPost,
    before: Iterable<string> = env.read(post.pageId)?.childIds ?? [],
  ) {
    this.#env = env
    this.#post = post
    this.#before = new Set(before)
  }

  #updatePost(patch: Partial<StudioPost>) {
    const isOurs = ({ imageTaskId }: StudioPost) => imageTaskId === this.#post.imageTaskId
    this.#env.setData(({ posts = [] }) => ({
      posts: posts.map((each) => (isOurs(each) ? { ...each, ...patch } : each)),
    }))
  }

  /** Returns the frame's id, or null if it isn't drawn yet or the user has deleted it. */
  findFrameId(): string | null {
    const id = this.#knownFrameId()
    return id && this.#env.read(id) ? id : null
  }

  #knownFrameId(): string | undefined {
    const { data } = this.#env
    const { pageId, place, frameName: name, imageTaskId } = this.#post
    const now = data().posts?.find((post) => post.imageTaskId === imageTaskId) ?? this.#post
    if (now.frameNodeId || !place) return now.frameNodeId
    const found = findDrawnFrame(this.#env, pageId, { name, ...place }, this.#before)
    if (found) this.#updatePost({ frameNodeId: found })
    return found ?? undefined
  }

  /**
   * Stores a generated image until it is in its post, so that an image that was paid for isn't lost. After a crash, it
   * is added to the post when the file is next opened.
   */
  async storeImage({ data, mime }: Picture): Promise<void> {
    const waitingBlob = await this.#env.ed.images.store?.put(data, mime)
    if (waitingBlob) this.#updatePost({ waitingBlob })
  }

  /**
   * Puts an image into the post's frame. Set `mayDraw` if no agent will draw the frame anymore. If there is no frame
   * yet, an empty one is then created. A frame that the user has deleted isn't created again.
   */
  async fill(picture: Pick<Picture, 'data'>, { mayDraw }: { mayDraw: boolean }) {
    const env = this.#env
    const { pageId, place, frameName: name } = this.#post
    if (place && mayDraw && !this.#knownFrameId()) {
      const frameNodeId = await createEmptyFrame(env, pageId, { name, ...place })
      if (frameNodeId) this.#updatePost({ frameNodeId })
    }
    const nodeId = this.findFrameId()
    if (nodeId && env.pictureSlot(nodeId)) {
      const filling = { data: bytesToBase64(picture.data), scaleMode: 'FILL' }
      await parseToolResult(env.tool('fill_slots', { nodeId, picture: filling }), "The slot wasn't filled.")
    } else if (nodeId) this.#updatePost({ pictureNodeId: await placeImage(env, nodeId, picture) })
    // If the frame couldn't be drawn now, keep the stored image for another attempt.
    if (this.#knownFrameId() || !mayDraw) this.#updatePost({ waitingBlob: undefined })
  }
}

/** Places images that were generated but not yet added to their posts when the application ended unexpectedly. */
export async function placeWaitingImages(env: ManagerEnv): Promise<void> {
  const { posts = [] } = env.data()
  const others = posts.flatMap(({ frameNodeId }) => frameNodeId ?? [])
  for (const post of posts) {
    try {
      const data = post.waitingBlob && (await env.ed.images.bytes(post.waitingBlob))
      if (data) await new PostFrame(env, post, others).fill({ data }, { mayDraw: true })
    } catch (error) {
      // If one post can't take its image now, continue with the others.
      console.error('agents: a picture isn’t in its post', error)
    }
  }
}
