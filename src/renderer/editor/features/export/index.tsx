import { shownPageOf } from '../../controller/shown-version.ts'
import { syncExportPermission } from '../../export/permission.ts'
import { exportFramesToPdf } from '../../export/run.ts'
import { ExportSection, PageExportSection } from '../../panel/export/ExportSection.tsx'
import type { Feature } from '../../registry.ts'
import { canExport, ExportDialog } from './ExportDialog.tsx'

/**
 * Exporting: the settings in the right panel, the dialog that exports everything on a page, and the command that
 * exports frames as one PDF file.
 */
export const feature: Feature = {
  places: { 'over.export': ExportDialog },
  panel: { export: ExportSection, 'page.export': PageExportSection },
  attach: syncExportPermission,
  tools: async () => (await import('./tools.ts')).tools,
  commands: [
    {
      id: 'file.export',
      label: 'Export…',
      // The dialog lists the layers of the current document, so it isn't available while an older version is shown.
      enabled: (ed) => canExport(ed) && shownPageOf(ed)?.engine === ed.engine,
      run: (ed) => ed.ui.set({ exportDialog: true }),
    },
    {
      id: 'file.export-frames-to-pdf',
      label: 'Export frames to PDF…',
      enabled: canExport,
      run: (ed) => void exportFramesToPdf(ed),
    },
  ],
}
