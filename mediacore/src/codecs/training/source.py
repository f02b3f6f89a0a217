"""The text of a tables.cc."""

import numpy as np


def braces(values, number):
    return number(values) if np.ndim(values) == 0 else '{' + ', '.join(braces(v, number) for v in values) + '}'


def whole(value):
    return str(int(np.round(value)))


class Source:
    def __init__(self, header, namespace):
        """`header` declares the tables, as it is included."""
        self.lines = [f'#include "{header}"', '', f'namespace {namespace} {{', '']
        self.namespace = namespace

    def table(self, kind, name, values, scope='', decimals=None):
        """A constant, or an array of the shape of `values`, rounded to whole numbers or to so many `decimals`."""
        brackets = ''.join(f'[{n}]' for n in np.shape(values))
        self.line(f'{scope}const {kind} {name}{brackets} = {self.numbers(values, decimals)};')

    def record(self, kind, name, members, decimals=None):
        """A struct of arrays, given in the order of its members."""
        self.line(f'const {kind} {name} = {{{", ".join(self.numbers(m, decimals) for m in members)}}};')

    def line(self, text):
        self.lines.append(text)

    def text(self):
        return '\n'.join([*self.lines, '', f'}}  // namespace {self.namespace}', ''])

    @staticmethod
    def numbers(values, decimals):
        if decimals is None:
            return braces(np.asarray(values), whole)
        return braces(np.round(values, decimals) + 0.0, lambda value: f'{value:.{decimals}f}')
