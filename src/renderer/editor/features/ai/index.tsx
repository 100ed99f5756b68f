/*
 * Connects the AI actions to an editor. The command and the progress view are declared up front,
 * while attaching reverts unfinished edits and then registers the AI page and its helpers,
 * provided that the actions are available.
 */
import { costsCredits } from '../../../../shared/ai/actions.ts'
import { formatRenewalDate } from '../../../../shared/ai/credit-texts.ts'
import { AI_ACTION_LABEL, registerAi } from '../../ai/service.ts'
import { hasSelection } from '../../commands/index.ts'
import { isViewOnly, modeOf } from '../../controller/modes.ts'
import type { Feature } from '../../registry.ts'
import { aiActionsOf } from './controller.ts'
import { openAiSettings } from './runner.ts'
import { AddInteractionsButton } from './views/AddInteractionsButton.tsx'
import { AiPage } from './views/AiPage.tsx'
import { AiProgressAndBanners } from './views/AiProgressAndBanners.tsx'
import { revertUnfinishedEdits } from './writing/restore-after-crash.ts'

/**
 * AI actions that write names and texts, link screens and create first drafts. They are started from the Actions menu.
 */
export const feature: Feature = {
  places: { 'over.ai': AiProgressAndBanners },
  commands: [
    {
      id: 'canvas.rename-layers-ai',
      label: AI_ACTION_LABEL['rename-layers'],
      // The command changes names, so it is also disabled in view-only and dev mode.
      enabled: (ed) =>
        hasSelection(ed) && !isViewOnly(ed) && modeOf(ed) !== 'dev' && aiActionsOf(ed).get().enabled,
      run: (ed) => void aiActionsOf(ed).renameLayers({ refs: ed.selection }),
    },
  ],
  attach(ed) {
    // Has to come before the check below, so that edits are reverted even where AI actions aren't
    // available.
    revertUnfinishedEdits(ed)
    // AI actions need the desktop application, which runs the models
    if (!aiActionsOf(ed).get().available) return undefined
    return registerAi({
      // Availability is checked again for each file that is asked about, because the check above
      // covers only `ed`.
      of: (file) => (aiActionsOf(file).get().available ? aiActionsOf(file) : null),
      Page: AiPage,
      InteractionsButton: AddInteractionsButton,
      costsCredits: costsCredits,
      resetDate: formatRenewalDate,
      openBalance: openAiSettings,
    })
  },
}
