import { useState } from 'react'
import { ToastHost, TooltipManager, useApplyTheme } from '../design/index.ts'
import { AdminApp } from './AdminApp.tsx'
import type { AreaId } from './admin-state.ts'
import { createTestStore } from './test-store/index.ts'

/**
 * Shows the admin console with a generated test organisation. Parameters in the URL:
 * - `people`: the number of people in the organisation
 * - `area`: the area that is shown first
 * - `workspace`: the id of a workspace, to see the console as the admins of this workspace do
 */
export default function AdminRoute() {
  useApplyTheme()
  const [query] = useState(() => new URLSearchParams(location.search))
  const [{ state, store, fonts, testSso }] = useState(() =>
    createTestStore({
      latency: 60,
      autoDns: true,
      governancePlus: true,
      people: Number(query.get('people')) || undefined,
    }),
  )
  return (
    <>
      <AdminApp
        orgId={state.id}
        store={store}
        fonts={fonts}
        workspace={state.workspaces.find(({ id }) => id === query.get('workspace'))}
        onTestSso={testSso}
        onBack={() => history.back()}
        initial={(query.get('area') as AreaId | null) ?? undefined}
      />
      <TooltipManager />
      <ToastHost />
    </>
  )
}
