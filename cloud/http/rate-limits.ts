import { RateLimiterMemory, type RateLimiterRes } from 'rate-limiter-flexible'
import { RATES, type RateKind } from '../../src/shared/cloud/limits.ts'
import { Refusal } from '../refusal.ts'

/**
 * Returns a function that limits the requests per minute of a user or IP address. The requests are only counted in
 * memory. Daily limits and password attempts are counted in the database, see counters.ts.
 */
export function createMinuteRateLimiter() {
  const limiters = new Map<RateKind, RateLimiterMemory>()
  return async (kind: RateKind, who: string) => {
    let limiter = limiters.get(kind)
    if (!limiter) {
      limiter = new RateLimiterMemory({ points: RATES[kind], duration: 60 })
      limiters.set(kind, limiter)
    }
    await limiter.consume(who).catch((state: RateLimiterRes) => {
      throw new Refusal('rate_limited', 'Too many requests. Wait a moment.', {
        retryAfter: Math.ceil(state.msBeforeNext / 1000),
      })
    })
  }
}
