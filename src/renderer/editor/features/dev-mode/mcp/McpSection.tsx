/*
 * Offers a prompt with a link to the selected layer that the user can paste into a coding agent,
 * and estimates how many tokens the design costs to read. The estimate comes from running the
 * design tool inside the editor and measuring its text. It is made in an effect, only while the
 * section is open and agents are available, and is repeated when the layer or the viewer document
 * changes.
 */
import { useEffect, useState } from 'react'
import { Button, copyTextWithToast, IconButton, PanelSection, useT } from '../../../../design/index.ts'
import { agentsOf } from '../../../agents/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor, useStoreSlice } from '../../../controller/hooks.ts'
import { createLayerLink } from '../../../links/follow-link.ts'
import { openAgentSettings } from '../../agents/settings/open-settings.ts'
import { useViewerDoc } from '../viewer-doc.ts'
import './mcp.css'

/**
 * A rough average that is only used for the estimate. A text of 1,001 characters gives 250.25,
 * which is rounded up to 251.
 */
const CHARACTERS_PER_TOKEN = 4

/** Estimates how many tokens an agent reads when it requests the design of a layer. */
async function estimateDesignTokens(ed: EditorController, id: string): Promise<number> {
  // Imported on demand, so the tool code is loaded only when an estimate is made.
  const { runTool } = await import('../../../agents/calls/run-tool.ts')
  // The tool expects a way to write. This one simply runs the function and ignores the label.
  const env = { ed, write: <T,>(_label: string, run: () => T) => run() }
  const { content, isError } = await runTool(env, 'get_design_context', { nodeId: id })
  // Rejecting makes the caller clear its figure, so the text of an error is never counted as a
  // design.
  if (isError) throw new Error('the design can\u2019t be read')
  const text = content.map((item) => (item.type === 'text' ? item.text : '')).join('')
  return Math.ceil(text.length / CHARACTERS_PER_TOKEN)
}

/** Explains how a coding agent outside this application can implement the selected layer. */
export function McpSection({ id }: { id: string }) {
  const t = useT()
  const ed = useEditor()
  const doc = useViewerDoc()
  const isThere = useStoreSlice(agentsOf(ed).state, ({ available }) => available)
  const [isOpen, setOpen] = useState(true)
  // The figure keeps the id of its layer. After the selection changes, the old figure no longer
  // matches and "…" is shown until the new one arrives.
  const [figure, setFigure] = useState<{ id: string; count: number } | null>(null)
  useEffect(() => {
    if (!isOpen || !isThere) return
    // An estimate can't be cancelled. The cleanup clears this flag instead, so a late result for
    // an earlier layer or document can't replace a newer one.
    let isWanted = true
    estimateDesignTokens(ed, id).then(
      (count) => isWanted && setFigure({ id, count }),
      () => isWanted && setFigure(null),
    )
    return () => {
      isWanted = false
    }
  }, [ed, doc, id, isOpen, isThere])
  const link = createLayerLink(ed, id)
  // A layer without a link hides the whole section, because the prompt would have nothing to refer
  // to.
  if (!isThere || !link) return null
  const prompt = t('Implement this design from Mirelo.')
  const setUp = () => openAgentSettings(ed)
  return (
    <PanelSection
      title="MCP"
      collapsible
      open={isOpen}
      onOpenChange={setOpen}
      actions={
        <>
          <IconButton icon="24.help" label={t('About the MCP server')} onClick={setUp} />
          <IconButton icon="24.agents" label={t('Set up agents for MCP')} onClick={setUp} />
        </>
      }
    >
      <div className="dev-mcp">
        <h3>{t('Selection details')}</h3>
        <p>
          <span>{t('Session activity')}</span>
          <span>{t('Not sent')}</span>
        </p>
        <p>
          <span>{t('Estimated tokens')}</span>
          <span>{figure?.id === id ? figure.count.toLocaleString() : '…'}</span>
        </p>
        <blockquote>
          {prompt}
          <br />@{link}
        </blockquote>
        <Button fullWidth onClick={() => void copyTextWithToast(`${prompt}\n@${link}`)}>
          {t('Copy example prompt')}
        </Button>
      </div>
    </PanelSection>
  )
}
