import { textOfResult } from '../../../../shared/agents/tool-call.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { BrandsActions } from '../../../brands/actions.ts'
import { runLibraryTool } from '../../agents/studio/library.ts'
import type { EditorController } from '../../controller/controller.ts'
import { perFileService } from '../../file-services.ts'
import { socialOf } from '../../social/board.ts'
import { startAgentMessage } from '../../social/post-menu.ts'

const READING_FAILED = 'Reading the label failed: '

/** Translates a tool's error message for the user. Tools return it in English, for agents. */
const translateToolError = (text: string): string =>
  text.startsWith(READING_FAILED)
    ? t('Reading the label failed: {reason}', { reason: t(text.slice(READING_FAILED.length)) })
    : text
      ? t(text)
      : t("The label couldn't be read")

/** The actions in the Brands window that need the open file and its agents. */
export const editorBrandsActions = perFileService(
  (ed: EditorController): BrandsActions => ({
    askAgent: (text) => startAgentMessage(ed, text),
    designPosts({ id, name: brand }, products) {
      // Posts that already use another brand keep it.
      if (!socialOf(ed).get().brandId) ed.ui.set({ socialBrandId: id })
      const names = products.map(({ name }) => name).join(', ')
      startAgentMessage(
        ed,
        names
          ? t('Design posts for {brand} with {products}: ', { brand, products: names })
          : t('Design posts for {brand}: ', { brand }),
      )
    },
    async readLabels(brandId, productId) {
      const result = await runLibraryTool(ed, 'library_read_labels', { brandId, productId })
      return result.isError ? translateToolError(textOfResult(result)) : null
    },
  }),
)
