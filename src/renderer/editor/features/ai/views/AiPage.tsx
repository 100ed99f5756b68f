/*
 * Draws the page of the Actions menu where an AI action is set up, followed and retried. The views
 * read the AI state through one hook, and the body picks a single view from it: a run comes before
 * an error, and an error before a form. The forms for translating, rewriting and replacing content
 * pass the promise of their action to a shared handler, which closes the menu only after a result
 * without an error.
 */
import { useEffect, useRef, useSyncExternalStore } from 'react'
import {
  Badge,
  Banner,
  Button,
  Icon,
  IconButton,
  ignoreDoubleClick,
  ScrollArea,
  Spinner,
  useT,
} from '../../../../design/index.ts'
import { useSettingsState } from '../../../../settings/state.ts'
import { AI_ACTION_LABEL } from '../../../ai/service.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { closeActionsMenu } from '../../actions/close.ts'
import { type AiActionsController, aiActionsOf } from '../controller.ts'
import { isSolvedInSettings, openAiSettings } from '../runner.ts'
import type { AiActionsState } from '../state.ts'
import { FirstDraftForm } from './FirstDraftForm.tsx'
import { LanguageList, PromptForm } from './Forms.tsx'
import './ai.css'

/**
 * React compares the results of `get` by identity, so a change must replace the state object.
 * Modifying it in place would leave the views outdated.
 */
export const useAiState = (ai: AiActionsController): AiActionsState =>
  useSyncExternalStore(ai.subscribe, ai.get)

/** The page of the Actions menu with the form, the progress or the error of an AI action. */
export function AiPage() {
  const ed = useEditor()
  return <AiPanelView ai={aiActionsOf(ed)} onDone={() => closeActionsMenu(ed)} />
}

interface Props {
  ai: AiActionsController
  /** Called when an action that was started on this page has finished. */
  onDone: () => void
}

function AiPanelView({ ai, onDone }: Props) {
  const t = useT()
  const { run, form, error } = useAiState(ai)
  // An error can exist without an open form, for example after an action that has none. The title
  // then comes from the action that failed.
  const action = run?.action ?? form ?? error?.action
  const page = useRef<HTMLDivElement>(null)
  // While this is true, the effect below only registers a cleanup. React runs that cleanup when
  // the value turns false, and also if the page is removed while the settings are open.
  const { open: isInSettings } = useSettingsState()
  // when the settings are closed, check whether the user has connected an AI service there
  useEffect(() => (isInSettings ? () => void ai.lookForProviders() : undefined), [isInSettings, ai])
  // Going from a run to an error leaves this true although the Stop button has disappeared. That
  // is why the effect below also depends on `error`.
  const isTold = run !== null || error !== null
  // if the text field that had the focus has disappeared, move the focus to this page; otherwise Escape and Delete
  // would affect the selected layers
  useEffect(() => {
    // Browsers fall back to `body` when the focused element is removed. If another element has the
    // focus, it keeps it.
    const { activeElement, body } = document
    if (isTold && (!activeElement || activeElement === body)) page.current?.focus({ preventScroll: true })
  }, [isTold, error])
  // A negative `tabIndex` lets the effect focus this element without adding it to the Tab order.
  // Back passes `form` to `openForm` while an error is shown, and null otherwise.
  return (
    <div ref={page} tabIndex={-1} className="ai-page">
      <header className="ai-header">
        <IconButton
          icon="24.arrow.left"
          label={t('Back')}
          disabled={run !== null}
          onClick={() => ai.openForm(error && form)}
        />
        <h2>{action ? t(AI_ACTION_LABEL[action]) : ''}</h2>
        <Badge>{t('AI')}</Badge>
      </header>
      <AiPanelBody ai={ai} onDone={onDone} />
    </div>
  )
}

function AiPanelBody({ ai, onDone }: Props) {
  const t = useT()
  const state = useAiState(ai)
  const { run, form, error, hasProvider } = state
  // The error is read again with `ai.get()` after waiting, because `error` in this closure dates
  // from the render in which the action was started. An empty string or 0 still counts as a
  // result; only null and undefined keep the page open.
  const finish = async (work: Promise<unknown>) => {
    const result = await work
    if (result != null && !ai.get().error) onDone()
  }
  if (run)
    return (
      <div className="ai-status" role="status">
        <Spinner size={24} label={t(run.label)} />
        <p>{t(run.label)}</p>
        <Button onClick={ignoreDoubleClick(() => ai.stop())}>{t('Stop')}</Button>
      </div>
    )
  // At most one of the two settings buttons appears, because `over-limit` isn't among the codes
  // that `isSolvedInSettings` accepts.
  if (error)
    return (
      <div className="ai-status" role="alert">
        <Icon name="24.warning" />
        <p>{t(error.message)}</p>
        <div className="ai-buttons">
          {error.code === 'over-limit' && <Button onClick={openAiSettings}>{t('AI balance')}</Button>}
          {isSolvedInSettings(error) && <Button onClick={openAiSettings}>{t('Settings › AI')}</Button>}
          <Button variant="primary" onClick={() => void finish(ai.retry())}>
            {t('Try again')}
          </Button>
        </div>
      </div>
    )
  if (!form) return null

  // `hasProvider` is null until it has been checked. Comparing with false keeps the warning from
  // appearing before then, which a plain negation would not.
  const nobody = hasProvider === false && (
    <Banner
      tone="warning"
      className="ai-nobody"
      action={{ label: t('Settings › AI'), onClick: openAiSettings }}
    >
      {t('Connect an AI provider in Settings › AI to use AI features.')}
    </Banner>
  )
  // Texts are stored under the name of their form, so what was typed for rewriting doesn't turn up
  // when replacing content.
  const typing = {
    typed: ai.typedTexts.get(form),
    onType: (text: string) => void ai.typedTexts.set(form, text),
  }
  // For a run with this flag, the floating bar stays hidden and a failure goes into `error`, where
  // this page shows it, instead of into a toast.
  const fromPanel = { fromPanel: true }
  if (form === 'translate')
    return (
      <>
        {nobody}
        <LanguageList
          onPick={(language) => void finish(ai.editTexts({ kind: 'translate', language }, fromPanel))}
        />
      </>
    )
  return (
    <ScrollArea className="ai-scroll">
      {nobody}
      {form === 'rewrite' && (
        <PromptForm
          {...typing}
          placeholder={t('Describe how to rewrite it')}
          button={t('Rewrite')}
          required
          onSubmit={(prompt) => void finish(ai.editTexts({ kind: 'rewrite', prompt }, fromPanel))}
        />
      )}
      {form === 'replace-content' && (
        <PromptForm
          {...typing}
          placeholder={t('Describe the content (optional)')}
          button={t('Replace content')}
          required={false}
          onSubmit={(about) => void finish(ai.replaceContent(about, fromPanel))}
        />
      )}
      {form === 'first-draft' && <FirstDraftForm ai={ai} state={state} />}
    </ScrollArea>
  )
}
