/*
 * Shows the chats that pass the filter as rows of a virtual list, above a message field for a new
 * chat. Each row combines the chat with the service's running agents and open consents to find its
 * status line, or shows a snippet of a message that matches the search. Clicking a row opens the
 * chat, and the context menu renames or deletes it. Which row is being renamed and where the menu
 * is open are local state.
 */
import { type MouseEvent, useCallback, useMemo, useState } from 'react'
import type { AgentChat } from '../../../../../shared/agents/chats.ts'
import { timeAgo } from '../../../../../shared/i18n/times.ts'
import { ContextMenu, RenameField, useNow, useT, VirtualList } from '../../../../design/index.ts'
import { isWaitingForUser } from '../../../agents/chats/state.ts'
import type { AgentsService } from '../../../agents/index.ts'
import { useEditor, useStoreSlice } from '../../../controller/hooks.ts'
import { isAgentWorking, lastAnswer, openQuestionsOf } from '../cards/questions.ts'
import { AiUnavailableNotice, useAiUnavailableReason } from '../composer/AiUnavailableNotice.tsx'
import { Composer } from '../composer/Composer.tsx'
import { draftsOf, EMPTY_DRAFT } from '../composer/drafts.ts'
import { type ChatFilter, filterAndSortChats, matchSnippet, splitAtMatches } from './search-chats.ts'

const ROW_HEIGHT = 52
/** The text that the list shows for a chat whose last answer failed or was stopped before it contained any text. */
const STATUS_WITHOUT_TEXT: Readonly<Record<string, string>> = { error: 'Failed', stopped: 'Stopped' }

interface ChatListProps {
  service: AgentsService
  chats: readonly AgentChat[]
  filter: ChatFilter
}

/** The list of chats in the file, with a message field below it that starts a new chat. */
export function ChatList({ service, chats, filter }: ChatListProps) {
  const t = useT()
  const drafts = draftsOf(useEditor())
  const why = useAiUnavailableReason()
  const { query } = filter
  const running = useStoreSlice(service.state, (state) => state.running)
  const consents = useStoreSlice(service.state, (state) => state.consents)
  const shown = useMemo(() => filterAndSortChats(chats, filter), [chats, filter])
  // The leading 0 matters when no chat is shown, because Math.max without arguments returns
  // -Infinity.
  const now = useNow(Math.max(0, ...shown.map(({ updatedAt }) => updatedAt)))
  const [menu, setMenu] = useState<{ at: { x: number; y: number }; id: string } | null>(null)
  const [renaming, setRenaming] = useState<string | null>(null)

  // The callback reads everything in the dependency list below. A value left out there would leave
  // rows showing an old state, such as a rename field that doesn't appear.
  const renderRow = useCallback(
    (index: number) => {
      const chat = shown[index]!
      const { id, title, updatedAt } = chat
      // A title without a match comes back as one piece, and only then is a snippet needed to show
      // why the chat was found. Searching for "red" in a chat named "Button" shows the message
      // with "red", while "red button" already matches the title, so the row keeps its normal
      // status.
      const found = query.trim() && splitAtMatches(title, query).length < 2 ? matchSnippet(chat, query) : null
      // The order sets the priority: a question to the user hides that the agent is working, and
      // both hide the stored status. The state of the last answer is used only if that status is
      // empty.
      const state = () => {
        const questions = openQuestionsOf(chat, { consents, running })
        if (isWaitingForUser({ consents: questions, running, chats: [chat] }, service.studio.isCardOpen))
          return t('Waiting for approval')
        if (isAgentWorking(chat, running)) return t('Working on it…')
        return chat.status || t(STATUS_WITHOUT_TEXT[lastAnswer(chat)?.state ?? ''] ?? '')
      }
      const status = found ?? state()
      const about = (
        <small>
          <HighlightedText text={status} query={query} />
        </small>
      )
      // A row that is being renamed is no button, because HTML doesn't allow a text field inside
      // one.
      if (renaming === id)
        return (
          <div className="agent-chat-row">
            <RenameField
              label={t('Chat name')}
              value={title}
              onDone={(name) => {
                setRenaming(null)
                if (name) service.renameChat(id, name)
              }}
            />
            {about}
          </div>
        )
      return (
        <button
          type="button"
          className="agent-chat-row"
          data-chat={id}
          data-marked={menu?.id === id ? '' : undefined}
          onClick={() => {
            drafts.focusNextField = true
            service.openChat(id)
          }}
          onContextMenu={(event: MouseEvent) => {
            // Keeps the browser's own context menu from opening as well.
            event.preventDefault()
            setMenu({ at: { x: event.clientX, y: event.clientY }, id })
          }}
        >
          <span>
            <strong>
              <HighlightedText text={title || t('New chat')} query={query} />
            </strong>
            <time>{timeAgo(updatedAt, now)}</time>
          </span>
          {about}
        </button>
      )
    },
    [shown, query, running, consents, renaming, menu, now, service, drafts, t],
  )
  const choose = (choice: string) => {
    if (!menu) return
    if (choice === 'rename') setRenaming(menu.id)
    else {
      // Empties the draft along with the chat. Otherwise its text would still be saved with the
      // other drafts, and its files would still count in hasFiles.
      drafts.updateDraft(menu.id, EMPTY_DRAFT)
      void service.deleteChat(menu.id)
    }
  }
  // The class isn't only for styling: useKeepFocusOnClick searches for the nearest .agent-chat
  // around the message field.
  return (
    <div className="agent-chat" data-holds-focus="">
      <div className="agent-chats">
        {shown.length > 0 ? (
          <VirtualList label={t('Chats')} count={shown.length} rowHeight={ROW_HEIGHT} renderRow={renderRow} />
        ) : (
          <p className="agent-note">{t('No chats found')}</p>
        )}
      </div>
      {why ? <AiUnavailableNotice why={why} /> : <Composer chatId={null} running={false} />}
      {menu && (
        <ContextMenu
          at={menu.at}
          label={t('Chat')}
          entries={[{ id: 'rename', label: t('Rename') }, '-', { id: 'delete', label: t('Delete') }]}
          onSelect={choose}
          onClose={() => setMenu(null)}
        />
      )}
    </div>
  )
}

/** Shows a text in which the matches of a search are highlighted. */
function HighlightedText({ text, query }: { text: string; query: string }) {
  // Pieces alternate between plain text and matches, so those with an odd index are highlighted.
  // This relies on a text that begins with a match starting with an empty piece.
  const pieces = splitAtMatches(text, query)
  if (pieces.length < 2) return text
  return pieces.map((piece, i) => (i % 2 === 0 ? piece : <mark key={i}>{piece}</mark>))
}
