import {
  Button,
  Checkbox,
  createTheme,
  MantineProvider,
  TextInput,
  type CSSVariablesResolver,
  type MantineColorsTuple,
} from '@mantine/core';
// The library's order: what a component builds on comes before it.
import '@mantine/core/styles/UnstyledButton.layer.css';
import '@mantine/core/styles/Loader.layer.css';
import '@mantine/core/styles/Button.layer.css';
import '@mantine/core/styles/Input.layer.css';
import '@mantine/core/styles/InlineInput.layer.css';
import '@mantine/core/styles/Checkbox.layer.css';
import type { ReactNode } from 'react';
import type { Theme } from '../state/preferences.ts';

/** A colour whose shades are all the same token, so that the tokens alone decide in both themes. */
const fromToken = (name: string): MantineColorsTuple => {
  const color = `var(${name})`;
  return [color, color, color, color, color, color, color, color, color, color];
};

/** The library paints its fields in the dark theme with fixed places of this row. */
const darkSurfaces: MantineColorsTuple = [
  'var(--text)',
  'var(--text-soft)',
  'var(--text-soft)',
  'var(--text-faint)',
  'var(--line-strong)',
  'var(--hover)',
  'var(--surface)',
  'var(--surface)',
  'var(--ground)',
  'var(--ground)',
];

const theme = createTheme({
  fontFamily: 'var(--font)',
  headings: { fontFamily: 'var(--font)' },
  colors: { accent: fromToken('--accent-fill'), danger: fromToken('--bad-fill'), dark: darkSurfaces },
  primaryColor: 'accent',
  defaultRadius: 'var(--radius)',
  cursorType: 'pointer',
  fontSizes: { xs: 'var(--text-small)', sm: 'var(--text-base)', md: 'var(--text-base)' },
  components: {
    Button: Button.extend({ defaultProps: { size: 'sm' } }),
    Checkbox: Checkbox.extend({ defaultProps: { size: 'xs' } }),
    TextInput: TextInput.extend({ defaultProps: { size: 'sm' } }),
  },
});

const surfaces = {
  '--mantine-color-body': 'var(--surface)',
  '--mantine-color-text': 'var(--text)',
  '--mantine-color-dimmed': 'var(--text-soft)',
  '--mantine-color-placeholder': 'var(--text-faint)',
  '--mantine-color-error': 'var(--bad)',
  '--mantine-color-default': 'var(--surface)',
  '--mantine-color-default-hover': 'var(--hover)',
  '--mantine-color-default-color': 'var(--text)',
  '--mantine-color-default-border': 'var(--line-strong)',
  '--mantine-color-disabled': 'var(--hover)',
  '--mantine-color-disabled-color': 'var(--text-faint)',
  '--mantine-color-disabled-border': 'var(--line)',
  '--mantine-color-accent-filled': 'var(--accent-fill)',
  '--mantine-color-accent-filled-hover': 'var(--accent-fill-hover)',
  '--mantine-color-accent-outline': 'var(--accent)',
  '--mantine-color-accent-light': 'var(--accent-soft)',
  '--mantine-color-accent-light-hover': 'var(--accent-soft)',
  '--mantine-color-accent-light-color': 'var(--accent)',
};

const useTokens: CSSVariablesResolver = () => ({ variables: {}, light: surfaces, dark: surfaces });

/** Gives the component library the window's own look. */
export function Look({ theme: scheme, children }: { theme: Theme; children: ReactNode }) {
  return (
    <MantineProvider
      theme={theme}
      forceColorScheme={scheme}
      cssVariablesResolver={useTokens}
      // The provider writes every variable itself: the library's own sheet of them would only repeat that.
      deduplicateCssVariables={false}
    >
      {children}
    </MantineProvider>
  );
}
