/*
 * Draws the logo as one image on a dark surface, or as a light and a dark image together, told
 * apart by their `brand-logo--light` and `brand-logo--dark` classes.
 */
import type { ReactNode } from 'react';
import darkLogo from './logo-dark.svg';
import lightLogo from './logo-light.svg';

/** `dark` is for surfaces that are dark in both appearances. */
export function BrandLogo({
  className = '',
  surface = 'theme',
}: {
  className?: string;
  surface?: 'theme' | 'dark';
}): ReactNode {
  // An empty `alt` also sets `aria-hidden`, so of the pair only the light image carries the name.
  const onDark = (alt: string, kind: string) => (
    <img
      className={`brand-logo ${kind} ${className}`}
      src={darkLogo}
      alt={alt}
      aria-hidden={!alt || undefined}
      draggable={false}
    />
  );
  if (surface === 'dark') return onDark('Ambrel Vevavi', '');
  return (
    <>
      <img
        className={`brand-logo brand-logo--light ${className}`}
        src={lightLogo}
        alt="Ambrel Vevavi"
        draggable={false}
      />
      {onDark('', 'brand-logo--dark')}
    </>
  );
}

export function BrandHeader(): ReactNode {
  return (
    <header className="brand-header">
      <BrandLogo />
    </header>
  );
}
