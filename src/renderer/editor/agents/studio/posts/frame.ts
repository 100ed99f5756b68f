import type { StudioPost } from '../../../../../shared/agents/briefs.ts'
import { bytesToBase64 } from '../../../../../shared/schema/index.ts'
import type { ManagerEnv, StudioImage } from '../env.ts'
import { answerOf, placePicture } from '../pictures/place.ts'
import { drawFrame, findFrame } from './drawn.ts'

type Picture = Pick<StudioImage, 'data' | 'mime'>

/** The frame of a post, as the chat knows it by now. In design files a worker has yet to draw it. */
export class PostFrame {
  readonly #env: ManagerEnv
  readonly #post: StudioPost
  readonly #before: ReadonlySet<string>

  /** `before`: frames that aren't this one. */
  constructor(
    env: ManagerEnv,
    post: StudioPost,
    before: Iterable<string> = env.read(post.pageId)?.childIds ?? [],
  ) {
    this.#env = env
    this.#post = post
    this.#before = new Set(before)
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
    const { pageId, place, frameName: name, imageTaskId } = this.#post
    const now = data().posts?.find((post) => post.imageTaskId === imageTaskId) ?? this.#post
    if (now.frameNodeId || !place) return now.frameNodeId
    const found = findFrame(this.#env, pageId, { name, ...place }, this.#before)
    if (found) this.#note({ frameNodeId: found })
    return found ?? undefined
  }

  /** The picture was paid for: it outlasts a crash, and comes into its post when the file is opened again. */
  async keep({ data, mime }: Picture): Promise<void> {
    const waitingBlob = await this.#env.ed.images.store?.put(data, mime)
    if (waitingBlob) this.#note({ waitingBlob })
  }

  /** `mayDraw`: nobody will draw the frame any more. What somebody deleted doesn't come back. */
  async fill(picture: Pick<Picture, 'data'>, { mayDraw }: { mayDraw: boolean }) {
    const env = this.#env
    const { pageId, place, frameName: name } = this.#post
    if (place && mayDraw && !this.#known()) {
      const frameNodeId = await drawFrame(env, pageId, { name, ...place })
      if (frameNodeId) this.#note({ frameNodeId })
    }
    const nodeId = this.find()
    if (nodeId && env.pictureSlot(nodeId)) {
      const filling = { data: bytesToBase64(picture.data), scaleMode: 'FILL' }
      await answerOf(env.tool('fill_slots', { nodeId, picture: filling }), "The slot wasn't filled.")
    } else if (nodeId) this.#note({ pictureNodeId: await placePicture(env, nodeId, picture) })
    // a frame that couldn't be drawn just now may be another time
    if (this.#known() || !mayDraw) this.#note({ waitingBlob: undefined })
  }
}

/** Of the posts of a chat whose pictures had arrived when the application ended. */
export async function fillWaiting(env: ManagerEnv): Promise<void> {
  const { posts = [] } = env.data()
  const others = posts.flatMap(({ frameNodeId }) => frameNodeId ?? [])
  for (const post of posts) {
    try {
      const data = post.waitingBlob && (await env.ed.images.bytes(post.waitingBlob))
      if (data) await new PostFrame(env, post, others).fill({ data }, { mayDraw: true })
    } catch (error) {
      // one that takes no picture now keeps none from the others
      console.error('agents: a picture isn’t in its post', error)
    }
  }
}
