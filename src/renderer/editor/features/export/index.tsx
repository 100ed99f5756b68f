import { shownPageOf } from '../../controller/shown-version.ts'
import { attachExportAccess } from '../../export/access.ts'
import { exportFramesToPdf } from '../../export/run.ts'
import { ExportSection, PageExportSection } from '../../panel/export/ExportSection.tsx'
import type { Feature } from '../../registry.ts'
import { canExport, ExportDialog } from './ExportDialog.tsx'

/** Layers as files: their settings in the panel, the dialog for all of a page, frames as one PDF. */
export const feature: Feature = {
  places: { 'over.export': ExportDialog },
  panel: { export: ExportSection, 'page.export': PageExportSection },
  attach: attachExportAccess,
  tools: async () => (await import('./tools.ts')).tools,
  commands: [
    {
      id: 'file.export',
      label: 'Export…',
      // its list is the document's own, which an older version hides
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
