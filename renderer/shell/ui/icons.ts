// Each icon comes from its own file: the library's index brings all six thousand into every build and reload.
export type { Icon } from '@tabler/icons-react';
export { default as IconArrowsDiagonal } from '@tabler/icons-react/icons/IconArrowsDiagonal';
export { default as IconArrowsDiagonalMinimize2 } from '@tabler/icons-react/icons/IconArrowsDiagonalMinimize2';
export { default as IconCloudOff } from '@tabler/icons-react/icons/IconCloudOff';
export { default as IconMinus } from '@tabler/icons-react/icons/IconMinus';
export { default as IconMoon } from '@tabler/icons-react/icons/IconMoon';
export { default as IconPlugConnectedX } from '@tabler/icons-react/icons/IconPlugConnectedX';
export { default as IconPlus } from '@tabler/icons-react/icons/IconPlus';
export { default as IconSearch } from '@tabler/icons-react/icons/IconSearch';
export { default as IconSettings } from '@tabler/icons-react/icons/IconSettings';
export { default as IconSparkles } from '@tabler/icons-react/icons/IconSparkles';
export { default as IconSun } from '@tabler/icons-react/icons/IconSun';
export { default as IconUsers } from '@tabler/icons-react/icons/IconUsers';
export { default as IconX } from '@tabler/icons-react/icons/IconX';
export { default as IconDownload } from '@tabler/icons-react/icons/IconDownload';
export { default as IconRefresh } from '@tabler/icons-react/icons/IconRefresh';
export { default as IconRotate } from '@tabler/icons-react/icons/IconRotate';
