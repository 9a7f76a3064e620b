interface StatusDeferred<T> {
  readonly promise: Promise<T>
  readonly resolve: (value: T | PromiseLike<T>) => void
  readonly reject: (reason?: unknown) => void
  /** 0 pending, 1 resolved, -1 rejected. */
  readonly status: 0 | 1 | -1
}

/**
 * A promise that can be settled from outside. `status` shows how it was settled. Later calls of `resolve` and `reject`
 * are ignored.
 */
export function deferPromise<T = void>(): StatusDeferred<T> {
  const { promise, resolve, reject } = Promise.withResolvers<T>()
  const deferred = {
    status: 0 as 0 | 1 | -1,
    promise,
    resolve(value: T | PromiseLike<T>) {
      if (deferred.status !== 0) return
      deferred.status = 1
      resolve(value)
    },
    reject(reason?: unknown) {
      if (deferred.status !== 0) return
      deferred.status = -1
      reject(reason)
    },
  }
  return deferred
}
