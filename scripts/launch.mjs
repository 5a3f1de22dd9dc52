/**
 * How the program is run, from the sources and installed. Left alone, the engine keeps up to 50 MB for what is soon thrown
 * away, and the allocator an arena for each thread: with little of both the program holds 60 MB less after some hundred
 * copies, and takes no longer for any.
 */
export const NODE_FLAGS = ['--max-semi-space-size=2']
export const ENVIRONMENT = { MALLOC_ARENA_MAX: '2' }
