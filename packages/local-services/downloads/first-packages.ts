import type { PublishedPackage } from './package-registry.js';

const skill = `---
name: hello-canvas
description: Greets on the canvas. For trying out how skills are updated.
---

# Hello, canvas

## What this skill does

It adds a card with a greeting.
`;

/** The versions that the application carries itself, so that it finds itself up to date and downloads neither. */
export const firstPackages: readonly PublishedPackage[] = [
  {
    name: 'ambrel-cli',
    version: '0.2.21',
    files: {
      'dist/index.js': `console.error('The application carries this program itself.');\nprocess.exitCode = 1;\n`,
    },
  },
  {
    name: 'ambrel-skill-package',
    version: '0.7.6',
    files: {
      LICENSE: 'For trying out the application.\n',
      'catalog/skills.json': '{"skills":[]}\n',
      'skills/hello-canvas/SKILL.md': skill,
    },
  },
];
