import type { Examples } from '../shell/screen-group.ts';
import type { Texts } from '../shell/texts/texts.tsx';
import { previewScripts } from './examples/scripts.ts';

export const workspaceExamples = (texts: Texts): Examples => ({
  answers: { 'GET /api/scripts': previewScripts(texts) },
  screens: { scripts: 'scripts', creators: 'creators' },
});
