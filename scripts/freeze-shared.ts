// Makes unit tests fail when code changes an object that several nodes share.
import { shared } from '../src/shared/schema/repeated.ts'

shared.frozen = true
