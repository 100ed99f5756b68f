/*
 * Draws a phone that switches between a profile, a single post and a story, using the posts on the
 * board. The root component keeps the current screen in its state and passes callbacks down,
 * through which the screens ask to move on. Posts and stories are looked up again on each render,
 * so edits on the board show up here. Changes made in the phone go to the brand profile or to the
 * post, not to local copies. The root also measures its own height and publishes a matching panel
 * width in the editor's UI state.
 */
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { tp } from '../../../../../shared/i18n/index.ts'
import { joinCaptionAndHashtags } from '../../../../../shared/social/index.ts'
import { Button, Icon, IconButton, showToast, useT } from '../../../../design/index.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { type BoardPost, useSocialBoard } from '../../../social/board.ts'
import {
  type BrandProfile,
  createPreviewProfile,
  type PreviewProfile,
  pickAndSaveBrandAvatar,
  type StoryRing,
  saveBrandProfile,
  useBrandProfile,
} from '../../../social/profile.ts'
import { updatePostsWhenPossible } from '../panel/post-writes.ts'
import { createAndSelectPost } from '../toolbar/new-post.ts'
import { BrandAvatar, DateBadge, EditableField, PostImage } from './parts.tsx'
import './preview.css'

declare module '../../../controller/ui-state.ts' {
  // Unset until the preview has been measured for the first time. The preview's cleanup leaves the
  // last width in place.
  interface EditorUiState {
    /**
     * Width of the right panel in px while it contains the preview, chosen so that the phone fills the panel's height.
     */
    socialPreviewWidth?: number
  }
}

/**
 * Holds ids and an index instead of the objects themselves, so that a screen can't show outdated
 * data. The index counts within `stories` of the ring, starting at 0.
 */
type Screen = { at: 'profile' } | { at: 'post'; id: string } | { at: 'story'; ring: string; index: number }

/** Ratio of a phone's height to its width. */
const PHONE_RATIO = 19.5 / 9
/**
 * Limits of the phone's width in px. With the ratio above, panels between about 693 and 947 px
 * high get an exact fit, and other heights are clamped. `WIDEST` also determines how large the
 * image of an opened post is drawn.
 */
const [NARROWEST, WIDEST] = [320, 437]

/**
 * Shows the brand's account as it would appear on a phone. Users can open posts and stories in it, as in the app of a
 * social network.
 */
export function PhonePreview() {
  const ed = useEditor()
  const board = useSocialBoard()
  const who = useBrandProfile()
  // Depends on the board alone, so moving between screens doesn't build the profile again.
  const profile = useMemo(() => createPreviewProfile(board), [board])
  const [screen, setScreen] = useState<Screen>({ at: 'profile' })
  const root = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const element = root.current
    if (!element) return
    const fit = () => {
      // For example, a height of 800 px gives 800 / 2.167 ≈ 369. A height of 600 px would give 277
      // and is raised to 320, while 1000 px would give 462 and is lowered to 437.
      const width = Math.round(Math.min(WIDEST, Math.max(NARROWEST, element.clientHeight / PHONE_RATIO)))
      // An element without layout has a height of 0, which would be clamped to 320. Skipping it
      // keeps the last useful width.
      if (element.clientHeight > 0) ed.ui.set({ socialPreviewWidth: width })
    }
    const observer = new ResizeObserver(fit)
    observer.observe(element)
    // Measures at once, in the layout phase, instead of waiting for the observer's first report.
    fit()
    return () => observer.disconnect()
  }, [ed])
  const toProfile = () => setScreen({ at: 'profile' })
  // If the post, ring or story no longer exists, the lookup finds nothing and the profile is
  // rendered instead. The state itself isn't reset, so a post that comes back under the same id is
  // shown again.
  const post = screen.at === 'post' && board.posts.find(({ id }) => id === screen.id)
  const ring = screen.at === 'story' && profile.rings.find(({ id }) => id === screen.ring)
  const story = ring && screen.at === 'story' && ring.stories[screen.index]
  return (
    <div ref={root} className="phone">
      {post ? (
        <PostScreen post={post} who={who} onBack={toProfile} />
      ) : ring && story && screen.at === 'story' ? (
        <StoryScreen
          ring={ring}
          index={screen.index}
          who={who}
          onIndex={(index) =>
            ring.stories[index] ? setScreen({ at: 'story', ring: ring.id, index }) : toProfile()
          }
        />
      ) : (
        <ProfileScreen
          profile={profile}
          count={board.posts.length}
          who={who}
          onPost={(id) => setScreen({ at: 'post', id })}
          onRing={(id) => setScreen({ at: 'story', ring: id, index: 0 })}
        />
      )}
    </div>
  )
}

interface ProfileProps {
  profile: PreviewProfile
  count: number
  who: BrandProfile
  onPost: (id: string) => void
  onRing: (id: string) => void
}

/**
 * `count` covers the whole board, while `feed` and `rings` hold what `createPreviewProfile` picked
 * from it. Each ring needs at least one story, because its cover is the image of the first one. In
 * view-only mode the tiles for new posts and stories are left out.
 */
function ProfileScreen({ profile: { feed, rings, approved }, count, who, onPost, onRing }: ProfileProps) {
  const t = useT()
  const ed = useEditor()
  const writes = !useUi((ui) => ui.viewOnly === true)
  return (
    <>
      <header className="phone-top">
        <b>{who.handle}</b>
      </header>
      <div className="phone-scroll">
        <div className="phone-head">
          <button
            type="button"
            className="phone-me"
            data-ring={rings.length > 0 || undefined}
            aria-label={t('Choose the profile picture')}
            disabled={!writes}
            onClick={() => void pickAndSaveBrandAvatar(ed, who)}
          >
            <BrandAvatar who={who} />
          </button>
          <span>
            <b>{count}</b>
            {tp(count, 'post', 'posts')}
          </span>
          <span>
            <b>{approved}</b>
            {t('approved')}
          </span>
        </div>
        <div className="phone-bio">
          <EditableField
            className="phone-name"
            label={t('Name')}
            value={who.brand?.name ?? ''}
            placeholder={who.name}
            maxLength={120}
            refusal={who.refusal}
            onCommit={(name) => void saveBrandProfile(ed, who, { name })}
          />
          <EditableField
            multiline
            className="phone-about"
            label={t('Description')}
            value={who.description}
            placeholder={t('Say what the brand is about')}
            maxLength={150}
            refusal={who.refusal}
            onCommit={(description) => void saveBrandProfile(ed, who, { description })}
          />
        </div>
        <ul className="phone-rings">
          {rings.map((ring) => (
            <li key={ring.id}>
              <button type="button" onClick={() => onRing(ring.id)}>
                <span>
                  <PostImage id={ring.stories[0]!.id} size={112} />
                </span>
                {ring.name || t('Untitled campaign')}
              </button>
            </li>
          ))}
          {writes && (
            <li>
              <button
                type="button"
                onClick={() => createAndSelectPost(ed, 'instagram.story', { zoom: false })}
              >
                <span data-new="">
                  <Icon name="24.plus" />
                </span>
                {t('New story')}
              </button>
            </li>
          )}
        </ul>
        <ul className="phone-feed">
          {feed.map(({ id, name }) => (
            <li key={id}>
              <button type="button" aria-label={name} onClick={() => onPost(id)}>
                <PostImage id={id} size={180} />
              </button>
            </li>
          ))}
          {writes && (
            <li>
              <button
                type="button"
                aria-label={t('New post')}
                data-new=""
                onClick={() => createAndSelectPost(ed, 'instagram.post', { zoom: false })}
              >
                <Icon name="24.plus" />
              </button>
            </li>
          )}
        </ul>
      </div>
    </>
  )
}

function PostScreen({ post, who, onBack }: { post: BoardPost; who: BrandProfile; onBack: () => void }) {
  const t = useT()
  // Height divided by width, with 1.25 as a fallback that avoids dividing by zero. A post of 1080
  // × 1920 gives 1.78, so its image is requested with a longer side of 437 × 1.78 ≈ 777 px. For a
  // landscape post the width is the longer side, and `Math.max` keeps the size at 437.
  const ratio = post.size.x > 0 ? post.size.y / post.size.x : 1.25
  return (
    <>
      <header className="phone-top">
        <IconButton icon="24.chevron.left" label={t('Back')} onClick={onBack} />
        <b>{t('Post')}</b>
      </header>
      <div className="phone-scroll">
        <div className="phone-by">
          <BrandAvatar who={who} />
          <b>{who.handle}</b>
          <DateBadge post={post} />
        </div>
        <div className="phone-media" style={{ aspectRatio: `1 / ${ratio}` }}>
          <PostImage id={post.id} size={WIDEST * Math.max(1, ratio)} />
        </div>
        <PostCaption key={post.id} post={post} handle={who.handle} />
      </div>
    </>
  )
}

/**
 * Rendered with the post's id as its key, so that text being typed can't carry over to another
 * post. A caption committed during a drag is written once the drag is over, and the hashtags are
 * left unchanged.
 */
function PostCaption({ post, handle }: { post: BoardPost; handle: string }) {
  const t = useT()
  const ed = useEditor()
  const { caption, hashtags } = post.data
  const copy = async () => {
    // Browsers can refuse access to the clipboard, which rejects the promise. Catching it here
    // matters because the caller discards the promise.
    try {
      await navigator.clipboard.writeText(joinCaptionAndHashtags(caption, hashtags))
      showToast({ message: t('Caption copied') })
    } catch {
      showToast({ kind: 'error', message: t("The caption couldn't be copied") })
    }
  }
  return (
    <div className="phone-caption">
      <b>{handle}</b>
      <EditableField
        raw
        multiline
        label={t('Caption')}
        value={caption}
        placeholder={t('Double-click to write a caption')}
        onCommit={(text) => updatePostsWhenPossible(ed, [post.id], { caption: text })}
      />
      {hashtags.length > 0 && <p>{hashtags.map((tag) => `#${tag}`).join(' ')}</p>}
      {(caption.trim() || hashtags.length > 0) && (
        <Button icon="24.copy.small" aria-label={t('Copy caption')} onClick={() => void copy()}>
          {t('Copy')}
        </Button>
      )}
    </div>
  )
}

/** Time in ms for which each story is shown. */
const STORY_MS = 5000

interface StoryProps {
  ring: StoryRing
  index: number
  who: BrandProfile
  /**
   * Called to show the story at `index`. An index before the first story or after the last one leads back to the
   * profile.
   */
  onIndex: (index: number) => void
}

function StoryScreen({ ring, index, who, onIndex }: StoryProps) {
  const t = useT()
  // The parent passes a new function on each render. Reading it through a ref keeps it out of the
  // effect's dependencies, where it would restart the countdown whenever the preview renders
  // again.
  const latest = useRef(onIndex)
  latest.current = onIndex
  useEffect(() => {
    const timer = setTimeout(() => latest.current(index + 1), STORY_MS)
    // Going to another story by hand cancels the pending step, which would otherwise cut the next
    // story short.
    return () => clearTimeout(timer)
  }, [ring.id, index])
  // `PhonePreview` renders this screen only if the ring has a story at `index`.
  const story = ring.stories[index]!
  return (
    <div className="phone-story">
      <PostImage id={story.id} size={780} />
      <button
        type="button"
        className="phone-next"
        aria-label={t('Next story')}
        onClick={(event) => {
          // A click in the left third goes back, so on a button 390 px wide these are the first
          // 130 px. `detail` is 0 for clicks made with the keyboard, which have no useful position
          // and therefore go forward.
          const { left, width } = event.currentTarget.getBoundingClientRect()
          onIndex(event.detail > 0 && event.clientX - left < width / 3 ? index - 1 : index + 1)
        }}
      />
      <div className="phone-bars" style={{ '--story': `${STORY_MS}ms` } as React.CSSProperties}>
        {ring.stories.map(({ id }, at) => (
          <i key={id} data-state={at < index ? 'done' : at === index ? 'now' : undefined} />
        ))}
      </div>
      <header className="phone-by">
        <BrandAvatar who={who} />
        <b>{who.handle}</b>
        <DateBadge post={story} onMedia />
        <IconButton icon="24.close" label={t('Close')} onClick={() => onIndex(-1)} />
      </header>
    </div>
  )
}
