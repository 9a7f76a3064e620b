import { MessageChannelService } from '../foundation/message-channel.ts'

/** This page's ear for what the service sends the signed-in user. */
export const pushChannel = new MessageChannelService()
