import type { QueueMetrics, ReplyQueueItem } from '../../../shared/agent.ts';

export type QueueFilter = 'all' | 'buying' | 'review' | 'errors';

const passes: Record<QueueFilter, (item: ReplyQueueItem) => boolean> = {
  all: () => true,
  buying: ({ intent }) => intent === 'buying',
  review: ({ draft }) => draft?.requiresHumanReview === true,
  errors: ({ draft }) => Boolean(draft?.deliveryError),
};

/** The entries that pass the filter and hold the text, in the queue's order. */
export function filterQueue(
  queue: readonly ReplyQueueItem[],
  filter: QueueFilter,
  search: string,
): ReplyQueueItem[] {
  const text = search.trim().toLowerCase();
  return queue.filter(
    (item) =>
      passes[filter](item) &&
      [item.displayName, item.handle, item.lastMessageBody].some((field) =>
        (field ?? '').toLowerCase().includes(text),
      ),
  );
}

/** The queue once a fan has been answered, with the figures that follow from it. */
export function removeFanFromOndiQueue<Workspace extends { queue: ReplyQueueItem[]; metrics: QueueMetrics }>(
  workspace: Workspace,
  fanId: number,
  now: number,
): Workspace {
  const queue = workspace.queue.filter((item) => item.fanId !== fanId);
  const waits = queue.map(({ lastMessageAt }) => Math.floor((now - Date.parse(lastMessageAt)) / 60_000));
  return {
    ...workspace,
    queue,
    metrics: {
      needsReply: queue.length,
      oldestWaitMinutes: Math.max(0, ...waits),
      buyingSignals: queue.filter(passes.buying).length,
    },
  };
}
