import type { QuestionSubject } from '../../shared/agents/questions.ts'
import { createErrorResult } from '../../shared/agents/tool-call.ts'
import { TOOL_BY_NAME } from '../../shared/agents/tools/index.ts'
import { t } from '../../shared/i18n/index.ts'
import type { PermissionQuestions } from './permission-questions.ts'
import type { ToolCallHandler } from './router.ts'
import { describeQuestionSubject, listFilesRecursively, type NameSources } from './subject-names.ts'

function deletedIds(about: QuestionSubject): readonly unknown[] {
  if ('files' in about) return [...about.files, ...about.folders]
  return 'comment' in about ? [about.comment] : []
}

/**
 * Returns the keys of all files in the folders that an agent wants to delete. Without this check, an agent could move a
 * file into a folder after the user has refused to delete the file, and then delete the folder.
 */
async function fileKeysInFoldersToDelete(
  subject: QuestionSubject,
  { workspace }: NameSources,
): Promise<readonly unknown[]> {
  if (!('folders' in subject) || subject.folders.length === 0) return []
  const known = await workspace.listFolders().catch(() => [])
  const files = await Promise.all(subject.folders.map((id) => listFilesRecursively(id, known, workspace)))
  return files.flat().map(({ fileKey }) => fileKey)
}

/**
 * Creates the handler that asks the user for permission before a chat's agent does something that can't be undone.
 * Agents outside chats ask their user themselves. They only get an error for actions that always need a confirmation in
 * this application.
 */
export const createPermissionHandler =
  (questions: PermissionQuestions, nameSources: NameSources): ToolCallHandler =>
  async (call) => {
    const { name, args, turn, signal } = call
    const tool = TOOL_BY_NAME.get(name)
    const question = tool?.asks?.(args)
    if (!question) return null
    if (!turn)
      return tool?.asksAlways
        ? createErrorResult(
            `${name} needs the owner's confirmation in Mirelo's Agents chat: ask them to do it in the app, or from an Agents chat.`,
          )
        : null
    const { action, target, preview, about } = question
    const confirm = {
      action,
      target: target && ((about && (await describeQuestionSubject(about, call, nameSources))) || t(target)),
      ...(preview && { preview }),
    }
    const { allow } = await questions.ask(
      turn.id,
      { tool: name, confirm },
      signal,
      about && { things: deletedIds(about), along: await fileKeysInFoldersToDelete(about, nameSources) },
    )
    if (allow) return null
    return createErrorResult(
      `The owner didn't allow ${name} (${target}). Don't call it again for this request.`,
    )
  }
