/*
 * Registers the social media boards with the editor. Components are assigned to named places in
 * the interface, a command opens the menu for new posts, and the tools are imported only when they
 * are requested. `attach` starts the behaviour that runs alongside one editor, such as arranging
 * posts and syncing their names, and returns one function that ends all of it.
 */
import type { EditorController } from '../../controller/controller.ts'
import { componentForSlot, type Feature } from '../../registry.ts'
import { runCleanups } from '../../run-cleanups.ts'
import { keepPostsArranged } from '../../social/arranger.ts'
import { persistChosenBrand } from '../../social/board-brand.ts'
import { attachAutoCheck } from '../../social/checks/auto-check.ts'
import { syncPostNamesWithHeadlines } from '../../social/post-names.ts'
import { OpenPostNavigator } from './alone/PostList.tsx'
import { SinglePostLeftPanel } from './alone/SinglePostLeftPanel.tsx'
import { syncPostTimelineVisibility } from './alone/timeline.ts'
import { BoardContainers } from './board/BoardContainers.tsx'
import { BoardStarter } from './board/BoardStarter.tsx'
import { PostBadgesOrProblemPins } from './board/PostBadgesOrProblemPins.tsx'
import { SafeAreaOverlay } from './board/SafeAreaOverlay.tsx'
import { ExportPostsDialog } from './export/ExportPostsDialog.tsx'
import { SocialRightPanel } from './panel/SocialRightPanel.tsx'
import { BoardProfile } from './preview/BoardProfile.tsx'
import { SocialToolbarButtons } from './toolbar/SocialToolbarSlot.tsx'
import { restoreAndPersistSafeAreaSettings } from './toolbar/safe-area-appearance.ts'

/** Shows the file's layers instead of the Agents tab if there are no agents, because the tab would be empty. */
function leaveUnavailableAgentsTab({ ui }: EditorController): () => void {
  // Setting the tab changes the state that this function listens to. That doesn't repeat
  // endlessly, because the condition is false once the tab is `file`.
  const follow = () => {
    const { mode, railTab } = ui.get()
    if (mode === 'social' && railTab === 'agents' && !componentForSlot('tab.agents'))
      ui.set({ railTab: 'file' })
  }
  // The Agents tab may already be selected before the first change of the state.
  follow()
  return ui.subscribe(follow)
}

/** Boards for social media posts: the grids of posts on the canvas, the panels, and the view of a single post. */
export const feature: Feature = {
  places: {
    'right.social': SocialRightPanel,
    'left.social-assets': SinglePostLeftPanel,
    'canvas.board-labels': BoardContainers,
    'canvas.profile': BoardProfile,
    'canvas.safe-areas': SafeAreaOverlay,
    'canvas.review-pins': PostBadgesOrProblemPins,
    'view.empty-board': BoardStarter,
    'view.social-focus': OpenPostNavigator,
    'over.social': ExportPostsDialog,
    'toolbar.social': SocialToolbarButtons,
  },
  commands: [
    {
      id: 'social.new-post',
      label: 'New post',
      // The command is available only on a board that can be edited.
      enabled: (ed) => ed.ui.get().mode === 'social' && ed.ui.get().viewOnly !== true,
      // A counter instead of a flag, so that each run changes the state, even if the value was set
      // by an earlier run. The first run sets it to 1.
      run: (ed) => ed.ui.set({ socialNewPostMenu: (ed.ui.get().socialNewPostMenu ?? 0) + 1 }),
    },
  ],
  tools: async () => (await import('./tools/index.ts')).tools,
  attach: (ed) => {
    // Each call starts its part immediately and returns its cleanup, so a new entry has to return
    // one as well.
    const offs = [
      leaveUnavailableAgentsTab(ed),
      keepPostsArranged(ed),
      attachAutoCheck(ed),
      syncPostNamesWithHeadlines(ed),
      syncPostTimelineVisibility(ed),
      restoreAndPersistSafeAreaSettings(ed),
      persistChosenBrand(ed),
    ]
    return () => runCleanups(offs)
  },
}
