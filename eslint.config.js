import hooks from 'eslint-plugin-react-hooks';
import tseslint from 'typescript-eslint';

// Dependencies run one way. A folder may import from those that its list leaves out. A script imported as text
// (scripts/page-script.mjs) is no dependency.
const layer = (files, forbidden, behindDoor = []) => ({
  files,
  rules: {
    'no-restricted-imports': [
      'error',
      {
        patterns: [
          ...forbidden.map((name) => ({
            regex: `^(\\.\\./)+${name}(\\.ts$|/(?!.*\\?script$))`,
            message: `${files[0]} may not depend on ${name}`,
          })),
          ...behindDoor.map((name) => ({
            regex: `^(\\.\\./)+${name}/(?!routes\\.ts$)`,
            message: `${files[0]} sees of ${name} only its routes.ts`,
          })),
        ],
      },
    ],
  },
});

const outsideServer = ['desktop', 'renderer', 'page-bridge', 'testing'];
// Each folder of the service may import those before it.
const serverFolders = [
  'base',
  'store',
  'auth',
  'analytics',
  'creator-voice-engine',
  'crm',
  'revenue-lab',
  'agent',
  'cloud',
  'account',
  'core',
];
// So may each folder of the cloud. Only its cloud.ts and routes.ts see all of them.
const cloudFolders = ['account-service', 'agreements', 'copy', 'changes', 'exchange', 'mirror', 'http'];
const aboveCloud = [...outsideServer, ...serverFolders.slice(serverFolders.indexOf('cloud')), 'routes'];
// core sees only the doors of the folders that have routes.
const foldersWithDoor = serverFolders.slice(serverFolders.indexOf('analytics'), -1);
// Folders of screens know the shell and nothing of each other.
const outsideRenderer = ['server', 'desktop', 'page-bridge', 'testing'];
const screenFolders = ['account', 'workspace', 'agent', 'analytics'];

// Money is counted by the workspace's days, which are the same on every machine. These would take this computer's.
const ownCalendar = 'Days are those of the workspace: see shared/calendar.ts';
const machineDays = [
  'CallExpression[callee.property.name=/^(get|set)(Date|Day|Month|FullYear|Hours|Minutes)$/]',
  'CallExpression[callee.property.name=/^toLocale(Date|Time)String$/]',
  "NewExpression[callee.name='Date'][arguments.length>1]",
].map((selector) => ({ selector, message: ownCalendar }));

export default tseslint.config(
  { ignores: ['build/', 'dist/', 'data/', 'coverage/'] },
  {
    files: ['**/*.{ts,tsx}'],
    extends: [tseslint.configs.recommendedTypeChecked],
    languageOptions: { parserOptions: { projectService: true, tsconfigRootDir: import.meta.dirname } },
    rules: {
      '@typescript-eslint/consistent-type-imports': 'error',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_' }],
      '@typescript-eslint/restrict-template-expressions': 'off',
      '@typescript-eslint/require-await': 'off',
      'no-restricted-syntax': ['error', ...machineDays],
    },
  },
  { files: ['renderer/**/*.{ts,tsx}'], ...hooks.configs.flat.recommended },
  layer(['shared/**/*.ts'], ['server', 'desktop', 'renderer', 'page-bridge', 'testing']),
  layer(['server/**/*.ts'], outsideServer),
  layer(['desktop/**/*.ts'], ['server', 'renderer', 'page-bridge', 'testing']),
  layer(['renderer/**/*.{ts,tsx}'], outsideRenderer),
  layer(['renderer/shell/**/*.{ts,tsx}'], [...outsideRenderer, ...screenFolders, 'screens']),
  ...screenFolders.map((folder) =>
    layer(
      [`renderer/${folder}/**/*.{ts,tsx}`],
      [...outsideRenderer, ...screenFolders.filter((other) => other !== folder), 'screens'],
    ),
  ),
  layer(['page-bridge/**/*.ts'], ['server', 'desktop', 'renderer', 'testing']),
  ...serverFolders.map((folder, index) =>
    layer([`server/${folder}/**/*.ts`], [...outsideServer, ...serverFolders.slice(index + 1)]),
  ),
  ...cloudFolders.map((folder, index) =>
    layer([`server/cloud/${folder}/**/*.ts`], [...aboveCloud, ...cloudFolders.slice(index + 1)]),
  ),
  layer(['server/core/**/*.ts'], outsideServer, foldersWithDoor),
  {
    files: ['**/*.test.{ts,tsx}', '**/testing/**', 'bench/**'],
    rules: {
      'no-restricted-imports': 'off',
      'no-restricted-syntax': 'off',
      // Tests read JSON answers as they come.
      '@typescript-eslint/no-explicit-any': 'off',
      '@typescript-eslint/no-unsafe-argument': 'off',
      '@typescript-eslint/no-unsafe-assignment': 'off',
      '@typescript-eslint/no-unsafe-member-access': 'off',
      '@typescript-eslint/no-unsafe-return': 'off',
      '@typescript-eslint/no-unsafe-call': 'off',
    },
  },
);
