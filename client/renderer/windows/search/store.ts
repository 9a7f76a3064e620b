import { createStore } from '../../store/create-store.ts'
import { followedUser } from '../../store/user/followed-user.ts'

export const store = createStore({ user: followedUser })
