import type { EditorController } from '../../controller/controller.ts'
import { runCleanups } from '../../ends.ts'
import { componentOfSlot, type Feature } from '../../registry.ts'
import { keepPostsArranged } from '../../social/arranger.ts'
import { storeChosenBrand } from '../../social/board-brand.ts'
import { attachAutoCheck } from '../../social/checks/auto.ts'
import { renamePostsWithHeadlines } from '../../social/names.ts'
import { AssetPanel } from './alone/AssetPanel.tsx'
import { SocialFocus } from './alone/SocialFocus.tsx'
import { attachTimeline } from './alone/timeline.ts'
import { BoardLabels } from './board/BoardLabels.tsx'
import { EmptyBoard } from './board/EmptyBoard.tsx'
import { ReviewPins } from './board/ReviewPins.tsx'
import { SafeAreaOverlay } from './board/SafeAreaOverlay.tsx'
import { ExportPostsDialog } from './export/ExportPostsDialog.tsx'
import { SocialRightPanel } from './panel/SocialRightPanel.tsx'
import { CanvasProfile } from './preview/CanvasProfile.tsx'
import { SocialToolbarSlot } from './toolbar/SocialToolbarSlot.tsx'
import { keepSafeAreaLook } from './toolbar/safe-area-look.ts'

/** Shows the file's layers instead of the Agents tab if there are no agents, because the tab would be empty. */
function leaveEmptyAgentsTab({ ui }: EditorController): () => void {
  const follow = () => {
    const { mode, railTab } = ui.get()
    if (mode === 'social' && railTab === 'agents' && !componentOfSlot('tab.agents'))
      ui.set({ railTab: 'file' })
  }
  follow()
  return ui.subscribe(follow)
}

/** Boards for social media posts: the grids of posts on the canvas, the panels, and the view of a single post. */
export const feature: Feature = {
  places: {
    'right.social': SocialRightPanel,
    'left.social-assets': AssetPanel,
    'canvas.board-labels': BoardLabels,
    'canvas.profile': CanvasProfile,
    'canvas.safe-areas': SafeAreaOverlay,
    'canvas.review-pins': ReviewPins,
    'view.empty-board': EmptyBoard,
    'view.social-focus': SocialFocus,
    'over.social': ExportPostsDialog,
    'toolbar.social': SocialToolbarSlot,
  },
  commands: [
    {
      id: 'social.new-post',
      label: 'New post',
      enabled: (ed) => ed.ui.get().mode === 'social' && ed.ui.get().viewOnly !== true,
      run: (ed) => ed.ui.set({ socialNewPostMenu: (ed.ui.get().socialNewPostMenu ?? 0) + 1 }),
    },
  ],
  tools: async () => (await import('./tools/index.ts')).tools,
  attach: (ed) => {
    const offs = [
      leaveEmptyAgentsTab(ed),
      keepPostsArranged(ed),
      attachAutoCheck(ed),
      renamePostsWithHeadlines(ed),
      attachTimeline(ed),
      keepSafeAreaLook(ed),
      storeChosenBrand(ed),
    ]
    return () => runCleanups(offs)
  },
}
