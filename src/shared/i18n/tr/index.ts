import type { Catalogue } from '../runtime.ts'
import { access } from './access.ts'
import { actions } from './actions.ts'
import { admin } from './admin.ts'
import { agentSettings } from './agent-settings.ts'
import { agents } from './agents.ts'
import { agentsPanel } from './agents-panel.ts'
import { ai } from './ai.ts'
import { aiActions } from './ai-actions.ts'
import { app } from './app.ts'
import { assets } from './assets.ts'
import { branches } from './branches.ts'
import { brands } from './brands.ts'
import { cloud } from './cloud.ts'
import { commands } from './commands.ts'
import { comments } from './comments.ts'
import { components } from './components.ts'
import { convert } from './convert.ts'
import { dev } from './dev.ts'
import { ds } from './ds.ts'
import { editor } from './editor.ts'
import { files } from './files.ts'
import { find } from './find.ts'
import { imageTools } from './image-tools.ts'
import { layers } from './layers.ts'
import { libraries } from './libraries.ts'
import { libraryAnalytics } from './library-analytics.ts'
import { looks } from './looks.ts'
import { motion } from './motion.ts'
import { notifications } from './notifications.ts'
import { organizations } from './organizations.ts'
import { panels } from './panels.ts'
import { plugins } from './plugins.ts'
import { presence } from './presence.ts'
import { preview } from './preview.ts'
import { prototype } from './prototype.ts'
import { refusals } from './refusals.ts'
import { settings } from './settings.ts'
import { share } from './share.ts'
import { shared } from './shared.ts'
import { social } from './social.ts'
import { store } from './store.ts'
import { studio } from './studio.ts'
import { tools } from './tools.ts'
import { variables } from './variables.ts'

/** Every area's Turkish texts in one table; where two areas hold the same text, the later one wins. */
export const TR: Catalogue = {
  ...refusals,
  ...presence,
  ...notifications,
  ...comments,
  ...plugins,
  ...agentsPanel,
  ...agents,
  ...studio,
  ...agentSettings,
  ...ai,
  ...motion,
  ...social,
  ...dev,
  ...variables,
  ...branches,
  ...brands,
  ...cloud,
  ...access,
  ...shared,
  ...store,
  ...ds,
  ...app,
  ...files,
  ...settings,
  ...admin,
  ...imageTools,
  ...libraries,
  ...libraryAnalytics,
  ...assets,
  ...prototype,
  ...looks,
  ...components,
  ...organizations,
  ...panels,
  ...layers,
  ...commands,
  ...editor,
  ...tools,
  ...actions,
  ...aiActions,
  ...share,
  ...preview,
  ...find,
  ...convert,
}
