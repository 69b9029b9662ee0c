import { lazyScreen, type CreateScreenGroup } from '../shell/screen-group.ts';
import { IconMessageChatbot } from '../shell/ui/icons.ts';
import { createAgent } from './agent.ts';

export const agentScreens: CreateScreenGroup = (app) => {
  const agent = createAgent(app, window);
  return {
    views: [
      {
        id: 'agent',
        label: ['Ondi AI', 'Ondi AI'],
        Icon: IconMessageChatbot,
        Screen: lazyScreen(() => import('./ondi-workspace.tsx'), { agent }),
      },
    ],
    whileSignedIn: () => agent.run(),
    hasUnsaved: () => agent.hasUnsaved(),
    examples: async () => (await import('./examples.ts')).agentExamples,
  };
};
