export * from './fansly/site.ts';
