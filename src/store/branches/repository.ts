import { type BranchesRepository, methodsOf } from '../../shared/store/index.ts'
import type { BranchService } from './service.ts'

type Method = (...args: unknown[]) => Promise<unknown>

/** Creates the interface through which pages use branches. The service checks all arguments itself. */
export function createBranchRepository(service: BranchService): BranchesRepository {
  const own = service as unknown as Record<string, Method>
  return Object.fromEntries(
    methodsOf('branches').map((name) => [name, async (...args: unknown[]) => own[name](...args)]),
  ) as unknown as BranchesRepository
}
