/** Every request that reached the site, in order. */
import type { IncomingHttpHeaders } from 'node:http';

export interface LoggedRequest {
  /** When it arrived, in milliseconds. */
  time: number;
  method: string;
  host: string;
  path: string;
  query: Record<string, string>;
  headers: IncomingHttpHeaders;
  /** The parsed JSON body; null without one. */
  body: any;
  /** Null while it is unanswered. */
  status: number | null;
  /** When the answer had left, in milliseconds. */
  answeredAt?: number;
}

interface Filter {
  method?: string;
  /** Only the requests that the app's own script sent in the site's pages. */
  fromApp?: boolean;
}

export class RequestLog {
  readonly all: LoggedRequest[] = [];

  /** The requests to one path of the API, such as `/message`, or of the pages, such as `/home`. */
  to(path: string, { method, fromApp }: Filter = {}): LoggedRequest[] {
    return this.all.filter(
      (request) =>
        (request.path === path || request.path === `/api/v1${path}`) &&
        (!method || request.method === method) &&
        (fromApp === undefined || fromApp === isFromApp(request)),
    );
  }

  /** All that the app's own script has asked of the API. */
  fromApp(): LoggedRequest[] {
    return this.all.filter(isFromApp);
  }

  clear(): void {
    this.all.length = 0;
  }
}

/** The site's pages never send this query. */
const isFromApp = ({ query }: LoggedRequest) => query['ngsw-bypass'] === 'true';
