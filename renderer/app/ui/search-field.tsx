import { type ComponentProps, type ReactNode, useState } from 'react';
import { Icon } from './icon.js';

/** Searches while it is written into, but not for the letters that an input method still makes a word of. */
export function SearchField({
  value,
  onSearch,
  ...attributes
}: Omit<ComponentProps<'input'>, 'className' | 'onChange'> & {
  value: string;
  onSearch(words: string): void;
}): ReactNode {
  const [composed, setComposed] = useState<string>();
  const search = (words: string) => {
    setComposed(undefined);
    onSearch(words);
  };
  return (
    <label className="search">
      <Icon name="search" />
      <input
        {...attributes}
        className="input"
        value={composed ?? value}
        onChange={({ currentTarget, nativeEvent }) =>
          ((nativeEvent as InputEvent).isComposing ? setComposed : search)(currentTarget.value)
        }
        onCompositionEnd={({ currentTarget }) => search(currentTarget.value)}
      />
    </label>
  );
}
