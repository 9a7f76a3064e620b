import { envConfig } from '#shared/env-config.ts'
import { type DriveReply, type DriveRequestOptions, driveRequest } from '#shared/request/index.ts'

export type DataAndMetadata<Data = any, Metadata = any> = Pick<
  DriveReply<Data, Metadata>,
  'data' | 'metadata'
>

interface ApiOptions extends Omit<DriveRequestOptions, 'url' | 'method' | 'params' | 'data'> {
  /** If true, a failed request is sent up to two more times, 500 ms apart. */
  needRetry?: boolean
  /** Whether the request says that its body is JSON; true by default. */
  isJson?: boolean
}

/** A group of calls to the drive service. They reject with `BizError`. */
export class ApiBase {
  /** The host is read at each call, since this module is loaded before the page knows its hosts. */
  get host(): string {
    return envConfig.cloudDriveUrl
  }

  getApiUrl(path: string): string {
    return this.host + path
  }

  get<Data = any>(path: string, params?: object, options?: ApiOptions): Promise<DataAndMetadata<Data>> {
    return this.send({ method: 'GET', url: this.getApiUrl(path), params: params as any }, options)
  }

  post<Data = any>(path: string, data?: object, options?: ApiOptions): Promise<DataAndMetadata<Data>> {
    return this.send({ method: 'POST', url: this.getApiUrl(path), data }, options)
  }

  pickDataMetaFromReq<Data>({ data, metadata }: DataAndMetadata<Data>): DataAndMetadata<Data> {
    return { data, metadata }
  }

  private async send(request: DriveRequestOptions, options: ApiOptions = {}): Promise<DataAndMetadata> {
    const { needRetry = false, isJson = true, headers, ...rest } = options
    const reply = await driveRequest({
      ...request,
      ...(needRetry && { retry: 2, interval: 500 }),
      ...rest,
      headers: { ...(isJson && { 'Content-Type': 'application/json' }), ...headers },
    })
    return this.pickDataMetaFromReq(reply)
  }
}
