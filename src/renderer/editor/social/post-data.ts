import type { NodeRecord } from '../../../../engine/index.ts'
import {
  type Campaign,
  type PostData,
  readPostWithProblems,
  readSocialCampaigns,
  type SocialKey,
  withPostData,
  withSocialRecord,
} from '../../../shared/social/index.ts'
import type { EditorController } from '../controller/controller.ts'

/**
 * Runs `change` as an undo step. Depending on the function that a caller passes, this is a new step with the label
 * (`newStepRunner`), or part of the step that is already open (`openStepRunner`).
 */
export type UndoStepRunner = <Result>(label: string, change: () => Result) => Result

export const newStepRunner =
  (ed: EditorController): UndoStepRunner =>
  (label, change) =>
    ed.batch(label, change)
export const openStepRunner: UndoStepRunner = (_, change) => change()

type HasEngine = Pick<EditorController, 'engine'>
type Entries = NodeRecord['pluginData']

export const pluginDataOf = ({ engine }: HasEngine, id: string): Entries =>
  engine.destroyed ? undefined : engine.readNode(id, { fields: ['pluginData'] })?.pluginData

export const readPost = (ed: HasEngine, id: string): PostData | null =>
  readPostWithProblems(pluginDataOf(ed, id))

/** Stores the data of a post in its frame. Null removes the data, and the frame is no longer a post. */
export function writePost(ed: HasEngine, id: string, post: PostData | null): void {
  const entries = pluginDataOf(ed, id)
  const pluginData = post
    ? withPostData(entries, post)
    : withSocialRecord(withSocialRecord(entries, 'post', null), 'checks', null)
  ed.engine.setProps([id], { pluginData })
}

export function writeSocial(ed: HasEngine, id: string, key: SocialKey, record: unknown) {
  ed.engine.setProps([id], { pluginData: withSocialRecord(pluginDataOf(ed, id), key, record) })
}

export const readCampaigns = (ed: HasEngine, page: string): Campaign[] =>
  readSocialCampaigns(pluginDataOf(ed, page))
export const writeCampaigns = (ed: HasEngine, page: string, campaigns: readonly Campaign[]): void =>
  writeSocial(ed, page, 'campaigns', campaigns.length ? campaigns : null)
/**
 * Stores the brand of a page. If the user has chosen to have none, an empty text is stored. A missing value would mean
 * the brand that most posts have.
 */
export const writePageBrand = (ed: HasEngine, page: string, brandId: string | null): void =>
  writeSocial(ed, page, 'brand', brandId ?? '')

/** Returns a new id for a campaign or a carousel. */
export const newSocialId = (): string => crypto.randomUUID()
