import { createStore } from '../store/create-store.ts'
import { followedUser } from '../store/followed-user.ts'

export const store = createStore({ user: followedUser })
