/**
 * How the program is run, from the sources and installed. Left alone, the engine keeps up to 50 MB for what is soon thrown
 * away, and the allocator an arena for each thread, with holes where pictures were: with little of all that the program
 * holds 70 MB less after some hundred copies, and takes no longer for any.
 */
export const NODE_FLAGS = ['--max-semi-space-size=2']
export const ENVIRONMENT = {
  MALLOC_ARENA_MAX: '2',
  /** What is larger, such as a picture, goes back to the system as soon as it is thrown away. */
  MALLOC_MMAP_THRESHOLD_: String(1 << 20),
}
