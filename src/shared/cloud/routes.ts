import { accountRoutes } from './account-routes.ts'
import { adminRoutes, memberRoutes } from './admin-routes.ts'
import { analyticsRoutes } from './analytics-routes.ts'
import { branchRoutes } from './branch-routes.ts'
import { commentRoutes } from './comment-routes.ts'
import { contentRoutes } from './content-routes.ts'
import { programRoutes } from './external-program-routes.ts'
import { fileRoutes } from './file-routes.ts'
import { fontRoutes } from './font-routes.ts'
import { handOffRoutes } from './hand-off-routes.ts'
import { libraryRoutes } from './library-routes.ts'
import { orgRoutes } from './org-routes.ts'
import { devRoutes, pageRoutes } from './page-routes.ts'
import { pluginRoutes } from './plugin-routes.ts'
import { previewRoutes } from './preview-routes.ts'
import { restRoutes } from './rest-routes.ts'
import type { PathParams, Route, SchemaType } from './route.ts'

/** All routes of the service, by HTTP method and path. */
export const ROUTES = {
  ...accountRoutes,
  ...fileRoutes,
  ...contentRoutes,
  ...branchRoutes,
  ...commentRoutes,
  ...handOffRoutes,
  ...orgRoutes,
  ...analyticsRoutes,
  ...memberRoutes,
  ...fontRoutes,
  ...adminRoutes,
  ...libraryRoutes,
  ...restRoutes,
  ...programRoutes,
  ...previewRoutes,
  ...pluginRoutes,
  ...pageRoutes,
  ...devRoutes,
}

export type RouteName = keyof typeof ROUTES

type RoutePart<R extends RouteName, Part extends keyof Route> =
  (typeof ROUTES)[R] extends Record<Part, infer S> ? S : undefined

export type Params<R extends RouteName> = PathParams<R>
export type Query<R extends RouteName> = SchemaType<RoutePart<R, 'query'>>
/** The fields of the JSON body or form. Undefined if the body is binary or missing. */
export type Body<R extends RouteName> = SchemaType<RoutePart<R, 'body'>>
/** The JSON response. Undefined if the response is binary data or a page. */
export type Answer<R extends RouteName> = SchemaType<RoutePart<R, 'answer'>>
