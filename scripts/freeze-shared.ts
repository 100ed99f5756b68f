// Makes unit tests fail when code changes an object that several nodes share.
import { sharedValues } from '../src/shared/schema/repeated.ts'

sharedValues.frozen = true
