/*
 * Decides what the right side of the editor shows for a social file, and switches between its
 * tabs. Two sources are combined during rendering: the selection on the board, which determines
 * the kind of view, and the tabs stored in the UI state. An effect runs the other way and adjusts
 * the stored tab whenever the selection changes. The phone preview takes precedence over all the
 * other views while its tab is open.
 */
import { useEffect, useMemo, useSyncExternalStore } from 'react'
import { Button, PanelSection, ScrollArea, Tabs, useT } from '../../../../design/index.ts'
import { runEngineCommand } from '../../../commands/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { DesignPanel } from '../../../panel/DesignPanel.tsx'
import { useFieldsFirstTabOrder } from '../../../panel/tab-order.ts'
import { postContainingSelection, selectedPosts, socialOf } from '../../../social/board.ts'
import {
  canExport,
  hasAgentsPanel,
  openExportDialog,
  startAgentMessageAboutPosts,
} from '../../../social/post-menu.ts'
import { RightHeader } from '../../header/RightHeader.tsx'
import { ZoomMenu } from '../../header/ZoomMenu.tsx'
import { PhonePreview } from '../preview/PhonePreview.tsx'
import { BoardPanel } from './BoardPanel.tsx'
import { PostSection } from './PostSection.tsx'
import './panel.css'

/**
 * Adds this panel's fields to the type of the shared UI state. It sets no values at runtime, so
 * both can be undefined, and the code below treats that as the Design tab.
 */
declare module '../../../controller/ui-state.ts' {
  interface EditorUiState {
    socialSideTab?: 'design' | 'prototype'
    /** The open tab of the panel for a single post. The default is "design". */
    socialPanelTab?: 'design' | 'post'
  }
}

/** Returns a value that depends on the selection and on the board, and keeps it up to date. */
function useSocialSelector<Value>(selector: (ed: EditorController) => Value): Value {
  const ed = useEditor()
  // Kept between renders, because `useSyncExternalStore` subscribes again whenever it gets a
  // different function.
  const subscribe = useMemo(
    () => (listener: () => void) => {
      // Both sources are needed: posts can change while the selection stays the same, and the
      // reverse.
      const offs = [ed.store.subscribe('selection', listener), socialOf(ed).subscribe(listener)]
      return () => offs.forEach((off) => void off())
    },
    [ed],
  )
  // React compares the results with `Object.is`, so a selector must return a primitive or a stable
  // reference. One that builds a new array on each call would keep rendering again.
  return useSyncExternalStore(subscribe, () => selector(ed))
}

/**
 * Selects the count and not the list, so that the result can be compared between calls.
 */
const useSelectedPostCount = (): number => useSocialSelector((ed) => selectedPosts(ed).length)

/** Opens the Post tab when a single post is selected, and the Design tab when a layer inside a post is selected. */
function useSyncTabWithSelection() {
  const ed = useEditor()
  useEffect(() => {
    const follow = () => {
      // The state is read on each call, so the effect doesn't depend on the tab and won't undo a
      // tab that the user picks while the selection stays the same.
      const { socialView, socialPanelTab } = ed.ui.get()
      const posts = selectedPosts(ed).length
      const isPost = posts === 1 && ed.selection.length === 1 && socialView !== 'asset'
      // One post alone gives "post", and a layer inside a post gives "design". Several posts, or a
      // selection outside of posts, keep the current tab.
      const fitting = isPost ? 'post' : posts === 0 && postContainingSelection(ed) ? 'design' : socialPanelTab
      if (fitting !== socialPanelTab) ed.ui.set({ socialPanelTab: fitting })
    }
    // The subscription only reports later changes, so the selection at the time of mounting is
    // handled here.
    follow()
    return ed.store.subscribe('selection', follow)
  }, [ed])
}

/**
 * The right panel of files for social media. It shows the settings of the board, of several selected posts, or of a
 * single one.
 */
export function SocialRightPanel() {
  const t = useT()
  const ed = useEditor()
  useSyncTabWithSelection()
  const focus = useSocialSelector((editor) => postContainingSelection(editor)?.id ?? null)
  const count = useSelectedPostCount()
  const isAny = useSocialSelector((editor) => editor.selection.length > 0)
  const wanted = useUi((ui) => ui.socialPanelTab)
  // The order matters: a post around the selection comes first, then several posts, then any other
  // selection. The board is only shown when nothing is selected.
  const view = focus ? 'design' : count > 1 ? 'bulk' : isAny ? 'design' : 'board'
  const phone = useUi((ui) => ui.socialSideTab === 'prototype')
  // The stored tab may still be "post" when no post contains the selection. It falls back to
  // "design" for display only, without changing what is stored.
  const tab = phone ? 'prototype' : focus && wanted === 'post' ? 'post' : 'design'
  // The Post tab is offered under the same condition under which `tab` can be "post", so the
  // active value is always in the list.
  const tabs = [
    { value: 'design' as const, label: t('Design') },
    ...(focus ? [{ value: 'post' as const, label: t('Post') }] : []),
    { value: 'prototype' as const, label: t('Prototype') },
  ]
  // Opening the prototype leaves `socialPanelTab` alone, while either of the other tabs also
  // closes the preview. The key of the scroll area contains the view and the tab, so changing one
  // of them mounts a new area instead of keeping the old scroll position.
  return (
    <div ref={useFieldsFirstTabOrder()} className="design-panel" data-panel="right" data-mode="social">
      <RightHeader />
      <div className="design-tabs">
        <Tabs
          label={t('Social panel')}
          value={tab}
          tabs={tabs}
          onChange={(next) =>
            ed.ui.set(
              next === 'prototype'
                ? { socialSideTab: next }
                : { socialSideTab: 'design', socialPanelTab: next },
            )
          }
          idBase="right"
        />
        <ZoomMenu />
      </div>
      {phone ? (
        <div className="social-phone" role="tabpanel" id="right-panel-prototype" aria-label={t('Prototype')}>
          <PhonePreview />
        </div>
      ) : (
        <ScrollArea
          key={`${view} ${tab}`}
          className="design-scroll"
          role="tabpanel"
          id={`right-panel-${tab}`}
          aria-label={tab === 'post' ? t('Post') : t('Design')}
        >
          {view === 'board' ? (
            <BoardPanel />
          ) : view === 'bulk' ? (
            <MultiplePostsPanel />
          ) : tab === 'post' ? (
            <PostSection />
          ) : (
            <DesignPanel />
          )}
        </ScrollArea>
      )}
    </div>
  )
}

/** Fields and actions for several selected posts. */
function MultiplePostsPanel() {
  const t = useT()
  const ed = useEditor()
  // View-only mode disables Delete here and the fields in `PostSection`. Export depends on
  // `canExport` instead, and it reads the selected posts at the moment of the click.
  const viewOnly = useUi((ui) => ui.viewOnly === true)
  const exportable = useUi(() => canExport(ed))
  return (
    <>
      <PostSection />
      <PanelSection title={t('For all of them')}>
        <div className="social-actions">
          {hasAgentsPanel() && (
            <Button onClick={() => startAgentMessageAboutPosts(ed)}>{t('Ask agent…')}</Button>
          )}
          {exportable && (
            <Button onClick={() => openExportDialog(ed, selectedPosts(ed))}>{t('Export…')}</Button>
          )}
          <Button disabled={viewOnly} onClick={() => runEngineCommand(ed, 'DELETE')}>
            {t('Delete')}
          </Button>
        </div>
      </PanelSection>
    </>
  )
}
