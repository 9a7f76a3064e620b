import type { OpenWindowRequest } from '#shared/bridge-methods.ts'
import { BizError } from '#shared/errors/biz-error.ts'
import type { Main } from '../main.ts'

export async function openNamedWindow(
  { capabilities }: Pick<Main, 'capabilities'>,
  { name, data }: OpenWindowRequest,
): Promise<void> {
  const owner = capabilities.find(({ windows }) => windows && Object.hasOwn(windows, name))
  if (!owner) throw new BizError({ name: 'WINDOW_UNKNOWN', message: `No window has the name "${name}"` })
  await (owner.windows as Record<string, (data: unknown) => unknown>)[name]!(data)
}
