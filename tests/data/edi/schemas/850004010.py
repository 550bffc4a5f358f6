from config import names
from records004010 import recorddefs

syntax = {
    'version': '00401',
    'functionalgroup': 'PO',
}

structure = [
{ID: 'ST', MIN: 1, MAX: 1, LEVEL: [
    {ID: 'BEG', MIN: 1, MAX: 1},
    {ID: 'REF', MIN: 0, MAX: 100},
    {ID: 'N1', MIN: 0, MAX: 200, LEVEL: [
        {ID: 'N3', MIN: 0, MAX: 2},
        {ID: 'N4', MIN: 0, MAX: 1},
    ]},
    {ID: 'PO1', MIN: 1, MAX: 100000, LEVEL: [
        {ID: 'PID', MIN: 0, MAX: 1000},
        {ID: 'N1', MIN: 0, MAX: 200, LEVEL: [
            {ID: 'N3', MIN: 0, MAX: 2},
        ]},
    ]},
    {ID: 'CTT', MIN: 0, MAX: 1},
    {ID: 'SE', MIN: 1, MAX: 1},
]}
]
