/*
 * Supplies the workspace's example screens with a canned answer for scripts and with stages that
 * load on demand.
 */
import { lazyScreen, type Examples } from '../shell/screen-group.ts';
import type { Texts } from '../shell/texts/texts.tsx';
import { previewScripts } from './examples/scripts.ts';

/**
 * The lazy loader is given a module with a default export, so the named stage is wrapped as one.
 */
const stage = (name: 'ChatToolsPreviewStage' | 'PaidMediaStage') =>
  lazyScreen(async () => ({ default: (await import('./examples/chat-stage.tsx'))[name] }));

export const workspaceExamples = (texts: Texts): Examples => ({
  answers: { 'GET /api/scripts': previewScripts(texts) },
  screens: {
    scripts: 'scripts',
    creators: 'creators',
    'chat-tools': stage('ChatToolsPreviewStage'),
    'paid-media': stage('PaidMediaStage'),
  },
});
