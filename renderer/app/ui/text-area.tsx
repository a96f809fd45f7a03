import { type ComponentProps, type ReactNode, useImperativeHandle, useLayoutEffect, useRef } from 'react';

/**
 * A text area in which undo takes back words as they were typed. Browsers end that step where anything is removed from the page,
 * and with a `value` React would replace the default text of the element at every letter.
 */
export function TextArea({ value, ref, ...attributes }: ComponentProps<'textarea'> & { value: string }): ReactNode {
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    if (field.current && field.current.value !== value) field.current.value = value;
  }, [value]);
  useImperativeHandle(ref, () => field.current!, []);
  return <textarea {...attributes} ref={field} />;
}
