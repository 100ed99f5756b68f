/*
 * Shows and edits the data of whichever posts the selection points to, or lists the settings of a
 * selected template slot without editing them. `PostSection` resolves the selection into a slot,
 * the selected posts or the post around a layer, in that order of cases, and hands the result to
 * `SlotInfo` or `PostFields`. The fields reduce several posts to one value or `MIXED`, and each
 * change is written to all of these posts. Writes pass through `post-writes.ts` and a step runner,
 * except for a change of format, which runs directly and reports errors in a toast.
 */
import { intlLocale, tp } from '../../../../../shared/i18n/index.ts'
import {
  type Campaign,
  findFormat,
  POST_STATUSES,
  type PostData,
  parseSlot,
  ROLE_LABEL,
  readSocialRecord,
  type SlotData,
  STATUS_LABEL,
} from '../../../../../shared/social/index.ts'
import { useBrands } from '../../../../brands/brands-repository.ts'
import {
  Icon,
  MenuButton,
  MIXED,
  PanelSection,
  Select,
  Switch,
  showToast,
  TextInput,
  useT,
} from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { layerAndAncestors } from '../../../controller/geometry.ts'
import { useDocumentVersion, useEditor, useEngineSelection, useUi } from '../../../controller/hooks.ts'
import {
  type BoardPost,
  postContainingSelection,
  postsInOrder,
  type SocialBoard,
  useSocialBoard,
} from '../../../social/board.ts'
import { formatLabel } from '../../../social/export/labels.ts'
import { newSocialId, newStepRunner } from '../../../social/post-data.ts'
import { formatMenuItems, moveToNewCampaign } from '../../../social/post-menu.ts'
import { changePostFormat, saveOrRemoveCampaign, updatePostData } from '../../../social/posts.ts'
import { BrandFields } from './BrandFields.tsx'
import {
  CaptionField,
  DateTimeInput,
  DeferredCommitTextArea,
  HashtagsField,
  LabelledField,
  ProblemList,
} from './fields.tsx'
import { updatePostsWhenPossible, useUncommittedTextRef, writeWhenPossible } from './post-writes.ts'

/**
 * Fields for the selected posts. If a slot of a template is selected instead, shows the slot's settings. A slot is a
 * layer that is meant to be filled with a text or an image.
 */
export function PostSection() {
  const ed = useEditor()
  const board = useSocialBoard()
  const { refs } = useEngineSelection(ed.store)
  const chosen = new Set(refs)
  // Selected layers that aren't posts drop out here. The posts come in the order of `board.posts`,
  // not in the order in which they were selected.
  const selected = board.posts.filter(({ id }) => chosen.has(id))
  const slot = selected.length ? null : readSelectedSlot(ed, board.posts)
  // Hooks must run on every render, so this one is called before the first return, and its
  // argument covers the case without a slot.
  useDocumentVersion(slot ? 255 : 0)
  if (slot) return <SlotInfo slot={slot} />
  // if a layer inside a post is selected, show the fields of that post
  const around = selected.length ? null : postContainingSelection(ed)
  const posts = around ? [around] : selected
  if (!posts.length) return null
  // Choosing other posts changes the key and mounts new fields, so a draft typed for one post
  // can't show up in another. Editing the same posts keeps the key, and with it the draft and the
  // focus.
  return <PostFields key={posts.map(({ id }) => id).join()} board={board} posts={posts} />
}

/** Returns the value that all posts have in common, or `MIXED` if they differ. */
function commonValue<Value extends string | number | null>(
  posts: readonly BoardPost[],
  read: (data: PostData) => Value,
) {
  // A set compares by value only for primitives, which is why `Value` excludes objects and arrays.
  // Null counts as a value: captions "a" and "a" give "a", "a" and "b" give `MIXED`, and dates
  // that are all null give null.
  const values = new Set(posts.map(({ data }) => read(data)))
  return values.size === 1 ? ([...values][0] as Value) : MIXED
}

/**
 * A menu entry and not the id of a campaign: `moveTo` catches it before anything is stored in a
 * post.
 */
const NEW_CAMPAIGN = 'new'
const NO_CAMPAIGN = ''

function PostFields({ board, posts }: { board: SocialBoard; posts: readonly BoardPost[] }) {
  const t = useT()
  const ed = useEditor()
  const disabled = useUi((ui) => ui.viewOnly === true)
  // render again when the brands have been loaded, because they define formats of their own
  useBrands()
  const ids = posts.map(({ id }) => id)
  // The cast relies on `PostSection`, which renders nothing for an empty list.
  const [first] = posts as [BoardPost]
  const formatId = commonValue(posts, (data) => data.formatId)
  // Null when the formats differ. The hashtag counter then shows no maximum, and the carousel
  // switch isn't offered.
  const format = typeof formatId === 'string' ? findFormat(formatId) : null
  // Texts that differ are passed to their field as an empty value with the placeholder "Mixed".
  // The field only commits typed text that isn't equal to its value, so visiting it, or typing and
  // deleting again, leaves the different texts alone.
  const caption = commonValue(posts, (data) => data.caption)
  const altText = commonValue(posts, (data) => data.altText)
  // Dates that differ look like an unset date. They stay as they are until a date is entered,
  // because the field doesn't commit what it already shows.
  const scheduledAt = commonValue(posts, (data) => data.scheduledAt)
  const publishedAt = commonValue(posts, (data) => data.publishedAt)
  const set = (patch: Partial<PostData>) => updatePostsWhenPossible(ed, ids, patch)
  const resize = (id: string) => {
    try {
      changePostFormat(ed, newStepRunner(ed), ids, id)
    } catch (error) {
      showToast({ kind: 'error', message: (error as Error).message })
    }
  }
  // If several posts are selected, only the hashtags that all of them have can be edited. The others are kept.
  const shared = first.data.hashtags.filter((tag) => posts.every(({ data }) => data.hashtags.includes(tag)))
  // Each post gets a list of its own, so a single patch for all of them wouldn't do. Take posts
  // with [x, y] and [x, z], where only x is shared and shown. Adding w gives [x, y, w] and [x, z,
  // w], and removing x gives [y] and [z].
  const setHashtags = (next: readonly string[]) =>
    writeWhenPossible(ed, () => {
      const writer = newStepRunner(ed)
      // The outer step encloses the writes for all posts, so that they form one edit.
      writer('Edit post', () => {
        for (const { id, data } of posts) {
          // A hashtag stays if the field didn't show it, or if it showed it and the user left it
          // there.
          const kept = data.hashtags.filter((tag) => !shared.includes(tag) || next.includes(tag))
          // New hashtags go to the end, without those that the post already had. In the example
          // above, adding y leaves [x, y] unchanged and turns [x, z] into [x, z, y].
          updatePostData(ed, writer, [id], {
            hashtags: [...kept, ...next.filter((tag) => !kept.includes(tag))],
          })
        }
      })
    })
  const campaignId = commonValue(posts, (data) => data.campaignId)
  // Undefined if the campaigns differ, if there is none, or if the board doesn't have the
  // campaign. The field for the name is left out in all three cases.
  const campaign = board.campaigns.find(({ id }) => id === campaignId)
  // A new campaign has to be created before posts can refer to it, so it takes a path of its own.
  // The other choices only patch the id.
  const moveTo = (id: string) => {
    if (id === NEW_CAMPAIGN) writeWhenPossible(ed, () => void moveToNewCampaign(ed, ids, ed.store.page))
    else set({ campaignId: id || null })
  }
  // Text is committed during pauses for a single post only, since Escape can't bring back several
  // different texts. The key on the campaign's name field gives each campaign a fresh field, so
  // text typed for one isn't carried over to the next.
  return (
    <PanelSection
      title={posts.length > 1 ? tp(posts.length, '{n} post selected', '{n} posts selected') : t('Post')}
      className="social-post"
    >
      <LabelledField label={t('Format')}>
        <MenuButton
          label={t('Format')}
          className="ds-field social-format"
          disabled={disabled}
          entries={() => formatMenuItems('')}
          onSelect={resize}
        >
          <span>{typeof formatId === 'string' ? formatLabel(formatId) : t('Mixed')}</span>
          <Icon name="16.chevron.down" />
        </MenuButton>
      </LabelledField>
      <CaptionField
        post={{ caption: typeof caption === 'string' ? caption : '', hashtags: first.data.hashtags }}
        format={format}
        disabled={disabled}
        placeholder={typeof caption === 'string' ? undefined : t('Mixed')}
        inPauses={posts.length === 1}
        onCommit={(text) => set({ caption: text })}
      />
      <HashtagsField hashtags={shared} format={format} disabled={disabled} onChange={setHashtags} />
      <div className="social-pair">
        <LabelledField label={t('Status')}>
          <Select
            label={t('Status')}
            disabled={disabled}
            value={commonValue(posts, (data) => data.status)}
            options={POST_STATUSES.map((value) => ({ value, label: t(STATUS_LABEL[value]) }))}
            onChange={(status) => set({ status: status as PostData['status'] })}
          />
        </LabelledField>
        <LabelledField label={t('Campaign')}>
          <Select
            label={t('Campaign')}
            disabled={disabled}
            value={commonValue(posts, (data) =>
              board.campaigns.some(({ id }) => id === data.campaignId) ? data.campaignId! : NO_CAMPAIGN,
            )}
            options={[
              { value: NO_CAMPAIGN, label: t('No campaign'), valueLabel: t('None') },
              ...board.campaigns.map(({ id, name }) => ({
                value: id,
                label: name || t('Untitled campaign'),
              })),
              '-',
              { value: NEW_CAMPAIGN, label: t('New campaign') },
            ]}
            onChange={moveTo}
          />
        </LabelledField>
      </div>
      {campaign && (
        <CampaignNameField key={campaign.id} page={board.page} campaign={campaign} disabled={disabled} />
      )}
      <BrandFields posts={posts} disabled={disabled} />
      <LabelledField label={t('Scheduled for')}>
        <DateTimeInput
          label={t('Scheduled for')}
          value={typeof scheduledAt === 'number' ? scheduledAt : null}
          disabled={disabled}
          onCommit={(ms) => set({ scheduledAt: ms })}
        />
      </LabelledField>
      <LabelledField label={t('Published at')}>
        <DateTimeInput
          label={t('Published at')}
          value={typeof publishedAt === 'number' ? publishedAt : null}
          disabled={disabled}
          onCommit={(ms) => set({ publishedAt: ms })}
        />
      </LabelledField>
      <LabelledField label={t('Alternative text')}>
        <DeferredCommitTextArea
          label={t('Alternative text')}
          value={typeof altText === 'string' ? altText : ''}
          rows={2}
          disabled={disabled}
          placeholder={typeof altText === 'string' ? t('What the picture shows') : t('Mixed')}
          inPauses={posts.length === 1}
          onCommit={(text) => set({ altText: text })}
        />
      </LabelledField>
      {posts.length > 1 && format?.items && (
        <CarouselSwitch board={board} posts={posts} disabled={disabled} />
      )}
      {posts.length === 1 && first.data.problems.length > 0 && (
        <ProblemList post={first} disabled={disabled} />
      )}
    </PanelSection>
  )
}

interface CampaignNameProps {
  page: string
  campaign: Campaign
  disabled: boolean
}

/** A field for the name of a campaign, which also appears in the names of exported files. */
function CampaignNameField({ page, campaign, disabled }: CampaignNameProps) {
  const t = useT()
  const ed = useEditor()
  // The comparison uses the trimmed text, so added spaces at either end don't cause a write. An
  // empty name is passed on too, and the menu lists such a campaign as "Untitled campaign".
  const rename = (text: string) => {
    const name = text.trim()
    if (name !== campaign.name)
      writeWhenPossible(ed, () => saveOrRemoveCampaign(ed, newStepRunner(ed), page, { ...campaign, name }))
  }
  // Filled on each change and emptied when the field is left, so it only holds text while the name
  // is being edited.
  const typed = useUncommittedTextRef(rename)
  return (
    <LabelledField label={t('Campaign name')}>
      <TextInput
        label={t('Campaign name')}
        placeholder={t('Untitled campaign')}
        value={campaign.name}
        disabled={disabled}
        onChange={(text) => {
          typed.current = text
        }}
        onCommit={rename}
        onExit={() => {
          typed.current = null
        }}
      />
    </LabelledField>
  )
}

/**
 * A switch that combines the selected posts into one carousel, or separates them again. The slides are in the same
 * order as on the board.
 */
function CarouselSwitch({
  board,
  posts,
  disabled,
}: {
  board: SocialBoard
  posts: readonly BoardPost[]
  disabled: boolean
}) {
  const t = useT()
  const ed = useEditor()
  const [first] = posts as [BoardPost]
  const group = first.data.group?.id
  // Posts without a group all have the id undefined, which would otherwise pass as one common
  // carousel.
  const isOne = group !== undefined && posts.every(({ data }) => data.group?.id === group)
  const change = (on: boolean) =>
    writeWhenPossible(ed, () => {
      const writer = newStepRunner(ed)
      // Switching on always starts a new group, even if some posts are in a carousel already. They
      // leave their former slides behind unless those are selected as well.
      const id = newSocialId()
      const order = postsInOrder(board)
      // Sorts a copy, because `sort` works in place and `posts` belongs to the caller. With the
      // board order c, a, b, the posts a and c become slide 0 = c and slide 1 = a.
      const slides = [...posts].sort((a, b) => order.indexOf(a.id) - order.indexOf(b.id))
      writer(on ? 'One carousel' : 'Separate posts', () => {
        // Only the selected posts are written. When a carousel is separated, slides outside the
        // selection keep their group and index.
        for (const [index, post] of slides.entries())
          updatePostData(ed, writer, [post.id], { group: on ? { id, index } : null })
      })
    })
  return (
    <div className="social-switch">
      <span>{t('One carousel')}</span>
      <Switch label={t('One carousel')} checked={isOne} disabled={disabled} onChange={change} />
    </div>
  )
}

// ---------------------------------------------------------------- slots

interface SelectedSlot {
  data: SlotData
  /**
   * Length of the layer's text, or null if it isn't a text layer and has nothing to count.
   */
  chars: number | null
}

/**
 * Returns the settings of the selected slot. Null if several layers are selected, or if the selected layer isn't a slot
 * of a post.
 */
function readSelectedSlot(ed: EditorController, boardPosts: readonly BoardPost[]): SelectedSlot | null {
  const { selection } = ed
  const [id] = selection
  if (!id || selection.length > 1 || !boardPosts.length) return null
  const node = ed.store.readNode(id)
  // A layer that can't be found is handled like one without slot data: both are turned away by the
  // next check.
  const data = parseSlot(readSocialRecord(node?.pluginData, 'slot'))
  if (!node || !data) return null
  const posts = new Set(boardPosts.map((post) => post.id))
  // The search starts at the parent, so slot data on the frame of a post itself doesn't make it a
  // slot of that post.
  for (const up of layerAndAncestors(ed, node.parentIndex?.guid))
    if (posts.has(up.guid))
      return { data, chars: node.type === 'TEXT' ? (node.textData?.characters ?? '').length : null }
  return null
}

function SlotInfo({ slot: { data, chars } }: { slot: SelectedSlot }) {
  const t = useT()
  // The third entry marks a value that is over its limit.
  const rows: [string, string, boolean?][] = [
    [t('Role'), t(ROLE_LABEL[data.role])],
    [t('Locked'), data.locked ? t('Yes') : t('No')],
  ]
  // Only the part before the first "#" is shown: "Title#12:3" becomes "Title".
  if (data.property) rows.push([t('Property'), data.property.split('#')[0] ?? ''])
  // The row needs both a limit and a text. With 48 characters and a limit of 40 it reads "48 / 40"
  // and is marked; exactly 40 isn't over.
  if (data.maxChars !== null && chars !== null) {
    const number = (value: number) => value.toLocaleString(intlLocale())
    rows.push([t('Characters'), `${number(chars)} / ${number(data.maxChars)}`, chars > data.maxChars])
  }
  return (
    <PanelSection title={t('Slot')}>
      <dl className="social-slot-info">
        {rows.map(([name, value, over]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd data-over={over ? '' : undefined}>{value}</dd>
          </div>
        ))}
      </dl>
    </PanelSection>
  )
}
