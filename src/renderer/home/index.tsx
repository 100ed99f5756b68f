import { useEffect, useState } from 'react'
import type { ListedFile } from '../../shared/store/index.ts'
import { Button, TooltipManager, useT, useThemeRoot } from '../design/index.ts'
import { type FilesBackend, filesBackend } from '../files/backend.ts'
import { desktopAs } from '../files/desktop.ts'
import { newDesignFile, openFile } from '../files/open.ts'
import { RecentRow } from '../tabs/NewTabApp.tsx'

/** The files of the workspace, newest first. */
export default function HomeApp() {
  useThemeRoot()
  const t = useT()
  const [backend, setBackend] = useState<FilesBackend | null>(null)
  const [files, setFiles] = useState<ListedFile[] | null>(null)

  useEffect(() => {
    let stop = () => {}
    void filesBackend().then((found) => {
      const load = () => found.workspace.listFiles({ in: 'recents' }).then(setFiles, () => setFiles([]))
      setBackend(found)
      void load()
      stop = found.workspace.watch(load)
    })
    return () => stop()
  }, [])

  const listed = files !== null
  useEffect(() => {
    if (listed) desktopAs.home()?.ready()
  }, [listed])

  const workspace = backend?.workspace
  return (
    <main className="new-tab">
      <div className="new-tab-page">
        <Button
          variant="primary"
          icon="24.plus"
          onClick={() => workspace && void newDesignFile(null, workspace, { workspace })}
        >
          {t('New design file')}
        </Button>
        <h1>{listed && files.length === 0 ? t('No recents') : t('Recents')}</h1>
        <ul className="new-tab-recents">
          {files?.map((file) => (
            <RecentRow
              key={file.fileKey}
              file={file}
              image={backend?.thumbnailUrl(file) ?? null}
              onOpen={() => void openFile(file.fileKey, { title: file.name }, { workspace })}
            />
          ))}
        </ul>
      </div>
      <TooltipManager />
    </main>
  )
}
