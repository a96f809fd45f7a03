import { Profiler, type ReactNode } from 'react';

declare global {
  interface Window {
    __ambrelRendererProfile?: RendererProfile;
  }
}

/** What inspection tools look for. Nothing records yet, so every answer is empty. */
interface RendererProfile {
  enabled: boolean;
  events(): Record<string, number>;
  reset(): void;
  snapshot(): unknown[];
  interactions(): unknown[];
}

export function installRendererProfile(): void {
  window.__ambrelRendererProfile = {
    enabled: false,
    events: () => ({}),
    reset: () => {},
    snapshot: () => [],
    interactions: () => [],
  };
}

const ignoreRender = () => {};

/** Names a part of the page for profiling tools. */
export function RenderProfileBoundary({ id, children }: { id: string; children: ReactNode }): ReactNode {
  return (
    <Profiler id={id} onRender={ignoreRender}>
      {children}
    </Profiler>
  );
}
