/*
 * Hands the updater's own functions to the window's update requests. They can be passed unbound
 * because they close over their state and don't use this.
 */
import { nothing, type WindowChannels } from '../window/channels.ts';
import type { Updater } from './updater.ts';

export function answerUpdateRequests(channels: WindowChannels, updater: Updater): void {
  channels.answer('updater:get-state', nothing, updater.getState);
  channels.answer('updater:check', nothing, updater.checkForUpdates);
  channels.answer('updater:download', nothing, updater.downloadUpdate);
  channels.answer('updater:install', nothing, updater.installUpdate);
}
