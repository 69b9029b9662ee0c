/*
 * Presses reload in a window with made-up groups of screens and checks when the page is loaded at
 * once, when a question comes first and when nothing happens. Questions are collected in `asked`
 * instead of being shown, and reloads appear in `visits`.
 */
import { expect, test, vi } from 'vitest';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createAppWindow } from '../app-window.ts';
import { type AppQuestion, createReload } from './reload.ts';

function open(groups: Parameters<ReturnType<typeof createReload>['hear']>[0], hasOpenDraft = false) {
  const world = fakeEnvironment();
  const { session, texts } = createAppWindow(world, 'dark');
  const reload = createReload({ page: world.page, session, texts, hasOpenDraft: () => hasOpenDraft });
  const asked: AppQuestion[] = [];
  const stopAsking = reload.askWith((question) => asked.push(question));
  return { press: () => reload.hear(groups), asked, stopAsking, visits: world.visits, session };
}

test('nothing typed is thrown away by F5 without a question', () => {
  const clean = open([{ views: [] }]);
  clean.press();
  expect([clean.asked, clean.visits]).toEqual([[], ['reload']]);

  // An open dialog's draft and a group's own unsaved input are tried separately, as either must be
  // enough for a question.
  for (const typed of [open([], true), open([{ views: [], hasUnsaved: () => true }])]) {
    typed.press();
    expect(typed.visits).toEqual([]);
    typed.asked[0]!.onAnswer();
    expect(typed.visits).toEqual(['reload']);
  }
});

test('a Fansly page in front takes the reload, and work behind an ended session is left alone', () => {
  const takeReload = vi.fn(() => true);
  const { press, visits, session } = open([{ views: [], takeReload }]);
  press();
  // From here `hear` returns before it asks the groups, so `takeReload` keeps its single call from
  // the first press.
  session.state.setState({ ended: { reason: '' } });
  press();
  expect([takeReload.mock.calls.length, visits]).toEqual([1, []]);
});

test('where no question can be shown, a fresh page is what helps', () => {
  const { press, stopAsking, visits } = open([], true);
  // Takes away whoever shows questions, so even the open draft can't hold the reload back.
  stopAsking();
  press();
  expect(visits).toEqual(['reload']);
});
