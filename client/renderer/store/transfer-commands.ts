import type { TransferCommand, TransferCommands } from '#shared/transfers/commands.ts'
import { bridge } from '../foundation/bridge.ts'

/** Asks the transfer engine. Rejects with its error, whose `tips` are for the user. */
export async function askEngine<C extends TransferCommand>(
  name: C,
  request?: Parameters<TransferCommands[C]>[0],
): Promise<ReturnType<TransferCommands[C]>> {
  return (await bridge.invoke('transfer.call', name, request)) as ReturnType<TransferCommands[C]>
}
