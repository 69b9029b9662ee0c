import { pageJobs, type PageJob } from '../../shared/fansly/page-channels.ts';
import type { FakePage } from '../platform/testing/fake-platform.ts';

export type JobFields = Record<string, unknown>;

/** Gives a page the script's side of one job: it answers each request with what `work` makes of its fields. */
export function doesJob(page: FakePage, job: PageJob, work: (fields: JobFields) => unknown) {
  const send = page.send.bind(page);
  page.send = (channel, payload) => {
    const release = send(channel, payload);
    if (channel !== pageJobs[job].request) return release;
    const { __requestId: requestId, ...fields } = payload as JobFields;
    void Promise.resolve(work(fields)).then((result) =>
      page.sends(pageJobs[job].answer, { requestId, result }),
    );
    return release;
  };
}
