// In unit tests whoever changes a value that other nodes share fails at once.
import { shared } from '../src/shared/schema/repeated.ts'

shared.frozen = true
